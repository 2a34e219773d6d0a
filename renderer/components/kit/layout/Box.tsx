import type { ComponentProps } from 'react'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

export function Box({ className, ...rest }: ComponentProps<'div'>) {
  return <div className={cn('box-border', className)} {...mergeUiProps(rest, 'ui.box')} />
}

export function Flex({ className, ...rest }: ComponentProps<'div'>) {
  return <Box className={cn('flex', className)} {...rest} />
}

export function Center({ className, ...rest }: ComponentProps<'div'>) {
  return <Flex className={cn('items-center justify-center', className)} {...rest} />
}

interface RuleProps extends ComponentProps<'div'> {
  orientation?: 'horizontal' | 'vertical'
}

/** A separator line with a margin. */
export function Divider({ orientation = 'horizontal', className, ...rest }: RuleProps) {
  return (
    <div
      role="separator"
      aria-orientation={orientation}
      className={cn(
        'shrink-0 border-border',
        orientation === 'horizontal'
          ? 'my-2.5 h-px w-full border-t-[0.5px]'
          : 'mx-2.5 h-full w-px border-l-[0.5px]',
        className,
      )}
      {...mergeUiProps(rest, 'ui.divider.separator')}
    />
  )
}

/** A separator line without a margin. */
export function Separator({ orientation = 'horizontal', className, ...rest }: RuleProps) {
  return (
    <div
      role="separator"
      aria-orientation={orientation}
      data-slot="separator"
      className={cn(
        'shrink-0 bg-border',
        orientation === 'horizontal' ? 'h-px w-full' : 'h-full w-px',
        className,
      )}
      {...mergeUiProps(rest, 'ui.separator part:separator')}
    />
  )
}
