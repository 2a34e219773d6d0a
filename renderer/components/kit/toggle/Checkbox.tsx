import { cva } from 'class-variance-authority'
import { CheckIcon, MinusIcon } from 'lucide-react'
import { Checkbox as Primitive } from 'radix-ui'
import type { ComponentProps } from 'react'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

const boxLooks = cva(
  [
    'peer group/checkbox flex shrink-0 items-center justify-center border border-control bg-field shadow-xs transition-colors',
    'data-[state=checked]:border-primary data-[state=checked]:bg-primary data-[state=checked]:text-primary-foreground',
    'data-[state=indeterminate]:border-primary data-[state=indeterminate]:bg-primary data-[state=indeterminate]:text-primary-foreground',
    'aria-invalid:border-destructive disabled:cursor-not-allowed disabled:opacity-50',
  ],
  { variants: { size: { sm: 'size-3.5 rounded-[3px]', md: 'size-4 rounded-sm' } } },
)

const glyphSizes = { sm: 10, md: 12 }

interface CheckboxProps extends ComponentProps<typeof Primitive.Root> {
  size?: 'sm' | 'md'
}

export function Checkbox({ size = 'md', className, ...rest }: CheckboxProps) {
  const glyph = { size: glyphSizes[size], strokeWidth: 2.5, 'aria-hidden': true }
  return (
    <Primitive.Root
      data-slot="checkbox"
      data-size={size}
      className={cn(boxLooks({ size }), className)}
      {...mergeUiProps(rest, 'part:checkbox')}
    >
      <Primitive.Indicator data-ui="part:checkbox-indicator" data-slot="checkbox-indicator">
        <CheckIcon {...glyph} className="group-data-[state=indeterminate]/checkbox:hidden" />
        <MinusIcon {...glyph} className="hidden group-data-[state=indeterminate]/checkbox:block" />
      </Primitive.Indicator>
    </Primitive.Root>
  )
}
