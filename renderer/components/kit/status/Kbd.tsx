import type { ComponentProps } from 'react'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

/** A key cap. */
export function Kbd({ className, ...rest }: ComponentProps<'kbd'>) {
  return (
    <kbd
      data-slot="kbd"
      className={cn(
        'pointer-events-none inline-flex h-5 min-w-5 items-center justify-center gap-1 rounded-sm px-1 select-none',
        'bg-primary/10 font-sans text-xs font-medium text-primary [&_svg:not([class*="size-"])]:size-3',
        'in-data-[slot=tooltip-content]:bg-background/20 in-data-[slot=tooltip-content]:text-solid-foreground dark:in-data-[slot=tooltip-content]:bg-background/10',
        className,
      )}
      {...mergeUiProps(rest, 'ui.kbd part:kbd')}
    />
  )
}

export function KbdGroup({ className, ...rest }: ComponentProps<'kbd'>) {
  return (
    <kbd
      data-slot="kbd-group"
      className={cn('inline-flex items-center gap-1 font-sans', className)}
      {...mergeUiProps(rest, 'ui.kbd-group part:kbd-group')}
    />
  )
}
