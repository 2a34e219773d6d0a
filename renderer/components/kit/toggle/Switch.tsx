import { Switch as Primitive } from 'radix-ui'
import { type ComponentProps, type ReactNode, useId } from 'react'

import { type ClassInput, cn } from '../classes'
import { mergeUiProps } from '../uiProps'

/** Size of track and thumb in pixels; the thumb keeps `gap` to both ends of the track. */
const sizes = {
  xs: { width: 32, height: 18, idle: { thumb: 16, gap: 1 }, busy: { thumb: 14, gap: 2 } },
  sm: { width: 36, height: 20, idle: { thumb: 18, gap: 1 }, busy: { thumb: 14, gap: 2 } },
  md: { width: 44, height: 22, idle: { thumb: 19, gap: 2 }, busy: { thumb: 16, gap: 4 } },
  lg: { width: 44, height: 24, idle: { thumb: 20, gap: 3 }, busy: { thumb: 18, gap: 4 } },
}

interface SwitchProps extends ComponentProps<typeof Primitive.Root> {
  size?: keyof typeof sizes
  /** Shows that something is loading; the switch can still be used. */
  loading?: boolean
  classNames?: { root?: ClassInput; thumb?: ClassInput; thumbSvg?: ClassInput }
}

export function Switch({ size = 'md', loading = false, className, classNames, style, ...rest }: SwitchProps) {
  const { width, height, idle, busy } = sizes[size]
  const { thumb, gap } = loading ? busy : idle
  return (
    <Primitive.Root
      data-slot="switch"
      className={cn(
        'zs-switch zs-switch-root peer inline-flex shrink-0 items-center rounded-full transition-colors',
        'inset-ring data-[state=checked]:bg-primary data-[state=checked]:inset-ring-ring data-[state=unchecked]:bg-switch data-[state=unchecked]:inset-ring-control',
        loading && 'data-[state=checked]:bg-primary/50',
        'focus-visible:inset-ring-1 focus-visible:inset-ring-ring',
        'disabled:cursor-not-allowed disabled:opacity-40',
        classNames?.root,
        className,
      )}
      {...mergeUiProps(rest, 'part:switch')}
      style={{ width, height, ...style }}
    >
      <Primitive.Thumb
        data-ui="part:switch-thumb"
        data-slot="switch-thumb"
        className={cn(
          'zs-switch zs-switch-thumb block translate-x-(--off) rounded-full transition-transform duration-150 ease-out',
          'data-[state=checked]:translate-x-(--on)',
          classNames?.thumb,
        )}
        style={{
          width: thumb,
          height: thumb,
          ['--off' as string]: `${gap}px`,
          ['--on' as string]: `${width - thumb - gap}px`,
        }}
      >
        <svg
          viewBox="0 0 19 19"
          aria-hidden
          className={cn(
            'block size-full drop-shadow-sm',
            loading ? 'animate-spin text-[color-mix(in_oklab,var(--primary)_20%,white)]' : 'text-white',
            classNames?.thumbSvg,
          )}
        >
          <path
            fill="currentColor"
            fillRule="evenodd"
            d="M9.5 0a9.5 9.5 0 1 1 0 19 9.5 9.5 0 0 1 0-19Zm0 6a.9.9 0 0 0-.9.9v5.2a.9.9 0 0 0 1.8 0V6.9a.9.9 0 0 0-.9-.9Z"
          />
        </svg>
      </Primitive.Thumb>
    </Primitive.Root>
  )
}

const textSizes = {
  sm: { label: 'text-sm', description: 'text-[10px]/3.5' },
  md: { label: 'text-base', description: 'text-[12px]/4' },
  lg: { label: 'text-lg', description: 'text-[14px]/5' },
}

interface DescriptionSwitchProps extends Omit<SwitchProps, 'size'> {
  label: ReactNode
  description?: ReactNode
  /** The side on which the switch stands. */
  position?: 'left' | 'right'
  size?: keyof typeof textSizes
}

export function DescriptionSwitch({
  label,
  description,
  position = 'right',
  size = 'md',
  ...rest
}: DescriptionSwitchProps) {
  const id = useId()
  const text = textSizes[size]
  return (
    <div
      data-ui="ui.description-switch"
      className={cn(
        'flex w-full items-center justify-between gap-4',
        position === 'left' && 'flex-row-reverse',
      )}
    >
      <label htmlFor={id} className={cn('flex min-w-0 flex-col', position === 'left' && 'text-right')}>
        <span className={text.label}>{label}</span>
        {description && <span className={cn('text-muted-foreground', text.description)}>{description}</span>}
      </label>
      <Switch {...rest} id={id} size={size} />
    </div>
  )
}
