import { cva } from 'class-variance-authority'
import type { ComponentProps } from 'react'

import { type ClassInput, cn } from '../classes'
import { mergeUiProps } from '../uiProps'

const looks = cva('inline-flex w-fit items-center', {
  variants: {
    orientation: { horizontal: 'flex-row', vertical: 'flex-col items-stretch' },
    attached: { true: '*:focus-visible:z-1', false: 'gap-1.5' },
  },
  compoundVariants: [
    {
      orientation: 'horizontal',
      attached: true,
      className:
        '[&>*:not(:first-child)]:-ml-px [&>*:not(:first-child)]:rounded-l-none [&>*:not(:last-child)]:rounded-r-none',
    },
    {
      orientation: 'vertical',
      attached: true,
      className:
        '[&>*:not(:first-child)]:-mt-px [&>*:not(:first-child)]:rounded-t-none [&>*:not(:last-child)]:rounded-b-none',
    },
  ],
  defaultVariants: { orientation: 'horizontal', attached: false },
})

interface ButtonGroupLook {
  orientation?: 'horizontal' | 'vertical' | undefined
  /** Joins the buttons into one bar, without gaps. */
  attached?: boolean | undefined
  className?: ClassInput
}

export function buttonGroupVariants({ orientation, attached, className }: ButtonGroupLook = {}): string {
  return cn(looks({ orientation, attached }), className)
}

interface ButtonGroupProps extends ComponentProps<'div'> {
  orientation?: 'horizontal' | 'vertical'
  attached?: boolean
}

export function ButtonGroup({ orientation, attached, className, ...rest }: ButtonGroupProps) {
  return (
    <div
      data-slot="button-group"
      role="group"
      data-orientation={orientation}
      data-attached={attached}
      className={buttonGroupVariants({ orientation, attached, className })}
      {...mergeUiProps(rest, 'ui.button-group part:button-group')}
    />
  )
}
