import { RadioGroup as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

export function RadioGroup({ className, ...rest }: ComponentProps<typeof Primitive.Root>) {
  return (
    <Primitive.Root
      data-slot="radio-group"
      className={cn('grid gap-2', className)}
      {...mergeUiProps(rest, 'part:radio-group')}
    />
  )
}

interface RadioGroupItemProps extends ComponentProps<typeof Primitive.Item> {
  size?: 'sm' | 'md'
}

export function RadioGroupItem({ size = 'md', className, ...rest }: RadioGroupItemProps) {
  return (
    <Primitive.Item
      data-slot="radio-group-item"
      data-size={size}
      className={cn(
        'peer flex shrink-0 items-center justify-center rounded-full border border-control bg-field shadow-xs transition-colors',
        'data-[state=checked]:border-primary data-[state=checked]:bg-primary data-[state=checked]:text-primary-foreground',
        'aria-invalid:border-destructive disabled:cursor-not-allowed disabled:opacity-50',
        size === 'sm' ? 'size-3.5' : 'size-4',
        className,
      )}
      {...mergeUiProps(rest, 'part:radio-group-item')}
    >
      <Primitive.Indicator
        className={cn('rounded-full bg-current', size === 'sm' ? 'size-1.5' : 'size-[7px]')}
      />
    </Primitive.Item>
  )
}
