import { cva, type VariantProps } from 'class-variance-authority'
import { LoaderIcon } from 'lucide-react'
import { Slot } from 'radix-ui'
import { type ComponentProps, type ReactElement, useLayoutEffect } from 'react'

import { type ClassInput, cn } from '../classes'
import { mergeUiProps } from '../uiProps'

const looks = cva(
  [
    'inline-flex shrink-0 items-center justify-center rounded-lg text-sm font-medium whitespace-nowrap select-none',
    'transition-[background-color,border-color,color,box-shadow]',
    'disabled:pointer-events-none disabled:opacity-50 aria-disabled:pointer-events-none aria-disabled:opacity-50',
    'data-busy:opacity-75',
    '[&_svg]:pointer-events-none [&_svg]:shrink-0 [&_svg[width="24"]:not([class*="size-"])]:size-4',
  ],
  {
    variants: {
      variant: {
        default: 'bg-solid text-solid-foreground shadow-lit hover:bg-solid-hover',
        emphasis: 'bg-primary text-primary-foreground shadow-lit hover:bg-primary-hover',
        secondary: 'bg-secondary text-secondary-foreground hover:bg-secondary-hover',
        outline: 'border border-input bg-raised text-foreground shadow-xs hover:bg-raised-hover',
        ghost: 'text-foreground hover:bg-accent data-[state=open]:bg-accent',
        destructive: 'bg-destructive text-destructive-foreground shadow-lit hover:bg-destructive-hover',
        link: 'text-link underline-offset-4 hover:underline',
      },
      size: {
        default: 'h-9 gap-2 px-3.5',
        xs: 'h-6 gap-1 rounded-md px-2 text-xs',
        sm: 'h-8 gap-1.5 px-3',
        lg: 'h-10 gap-2 px-5 text-base',
        icon: 'size-9',
        'icon-sm': 'size-7 rounded-md',
        'icon-lg': 'size-10',
        'icon-navbar': 'size-8',
      },
    },
    compoundVariants: [
      { variant: 'link', size: ['default', 'xs', 'sm', 'lg'], className: 'h-auto px-0' },
      {
        variant: 'ghost',
        size: ['icon', 'icon-sm', 'icon-lg', 'icon-navbar'],
        className: 'text-icon hover:text-foreground data-[state=open]:text-foreground',
      },
    ],
    defaultVariants: { variant: 'default', size: 'default' },
  },
)

export type ButtonVariant = NonNullable<VariantProps<typeof looks>['variant']>
export type ButtonSize = NonNullable<VariantProps<typeof looks>['size']>

interface ButtonLook {
  variant?: ButtonVariant | undefined
  size?: ButtonSize | undefined
  className?: ClassInput
}

/** The classes of a button, for elements that look like one without being one. */
export function buttonVariants({ variant, size, className }: ButtonLook = {}): string {
  return cn(looks({ variant, size }), className)
}

const spinnerSizes: Partial<Record<ButtonSize, number>> = {
  xs: 12,
  'icon-sm': 13,
  sm: 14,
  lg: 18,
  'icon-lg': 18,
  'icon-navbar': 18,
}

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: ButtonVariant
  size?: ButtonSize
  /** Gives the single child the look and props of the button instead of rendering a `<button>`. */
  asChild?: boolean
  /** Shows a spinner before the label and disables the button. */
  loading?: boolean
  loadingIcon?: ReactElement
  loadingIconClassName?: string
}

export function Button({
  variant,
  size,
  asChild = false,
  loading = false,
  loadingIcon,
  loadingIconClassName,
  disabled,
  className,
  children,
  ...rest
}: ButtonProps) {
  const inactive = disabled || loading
  const shared = {
    'data-slot': 'button',
    'data-variant': variant ?? 'default',
    disabled: inactive,
    'aria-busy': loading || undefined,
    'data-busy': loading || undefined,
    className: buttonVariants({ variant, size, className }),
    ...mergeUiProps(rest, 'part:button'),
  }
  if (asChild) {
    // Links have no `disabled` attribute; `aria-disabled` styles them and is announced by screen readers.
    return (
      <Slot.Root aria-disabled={inactive || undefined} {...shared}>
        {children}
      </Slot.Root>
    )
  }
  const spinner = loadingIcon ?? (
    <LoaderIcon
      aria-hidden
      size={(size && spinnerSizes[size]) ?? 16}
      className={cn('animate-spin', loadingIconClassName)}
    />
  )
  return (
    <button {...shared}>
      {loading && (
        <>
          <KeptFocus />
          {spinner}
        </>
      )}
      {children}
    </button>
  )
}

/**
 * Restores the focus of a button that was disabled while loading, since the browser removes it then. A focus that has
 * moved elsewhere meanwhile stays there.
 */
function KeptFocus() {
  useLayoutEffect(() => {
    const button = document.activeElement
    if (!button?.matches('button:disabled')) return undefined
    return () => {
      // React runs this cleanup before it enables the button again.
      queueMicrotask(() => {
        if (document.activeElement === document.body) (button as HTMLElement).focus({ preventScroll: true })
      })
    }
  }, [])
  return null
}
