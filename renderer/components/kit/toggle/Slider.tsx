import { Slider as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

interface SliderProps extends ComponentProps<typeof Primitive.Root> {
  size?: 'sm' | 'default'
}

export function Slider({
  size = 'default',
  className,
  value,
  defaultValue,
  'aria-label': label,
  'aria-labelledby': labelledBy,
  ...rest
}: SliderProps) {
  const thumbs = value ?? defaultValue ?? [rest.min ?? 0]
  return (
    <Primitive.Root
      data-slot="slider"
      data-size={size}
      className={cn(
        'group/slider relative flex w-full touch-none items-center select-none data-disabled:opacity-50',
        size === 'sm' ? 'h-4' : 'h-5',
        className,
      )}
      value={value}
      defaultValue={defaultValue}
      {...mergeUiProps(rest, 'part:slider')}
    >
      <Primitive.Track
        className={cn(
          'relative grow overflow-hidden rounded-full bg-switch',
          size === 'sm' ? 'h-1' : 'h-1.5',
        )}
      >
        <Primitive.Range className="absolute h-full bg-primary" />
      </Primitive.Track>
      {thumbs.map((_, index) => (
        <Primitive.Thumb
          key={index}
          // The thumb gets the focus, so it needs the accessible name.
          aria-label={label}
          aria-labelledby={labelledBy}
          className={cn(
            'block rounded-full border border-black/10 bg-white shadow-md transition-[scale] active:scale-110',
            size === 'sm' ? 'size-3.5' : 'size-4',
          )}
        />
      ))}
    </Primitive.Root>
  )
}
