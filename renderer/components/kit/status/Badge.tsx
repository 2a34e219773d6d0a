import { cva, type VariantProps } from 'class-variance-authority'
import { Slot } from 'radix-ui'
import type { ComponentProps } from 'react'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

const badgeVariants = cva(
  [
    'inline-flex w-fit shrink-0 items-center justify-center gap-1 overflow-hidden rounded-full border px-2 py-px',
    'text-xs font-medium whitespace-nowrap transition-colors [&>svg]:pointer-events-none [&>svg]:size-3',
    'focus-visible:border-primary aria-invalid:border-destructive',
  ],
  {
    variants: {
      variant: {
        default:
          'border-transparent bg-muted text-secondary-foreground [a&]:hover:bg-primary/90 [a&]:hover:text-primary-foreground',
        secondary: 'border-transparent bg-secondary text-secondary-foreground [a&]:hover:bg-secondary/90',
        destructive:
          'border-transparent bg-destructive/10 text-destructive focus-visible:border-destructive dark:bg-destructive/20 [a&]:hover:bg-destructive/90 [a&]:hover:text-destructive-foreground',
        outline: 'text-foreground [a&]:hover:bg-accent [a&]:hover:text-accent-foreground',
      },
    },
  },
)

interface BadgeProps extends ComponentProps<'span'> {
  variant?: NonNullable<VariantProps<typeof badgeVariants>['variant']>
  asChild?: boolean
}

export function Badge({ variant = 'default', asChild = false, className, ...rest }: BadgeProps) {
  const Element = asChild ? Slot.Root : 'span'
  return (
    <Element
      data-slot="badge"
      data-variant={variant}
      className={cn(badgeVariants({ variant }), className)}
      {...mergeUiProps(rest, 'part:badge')}
    />
  )
}
