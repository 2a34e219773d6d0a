import type { ComponentProps } from 'react'

import { cn } from '../classes'
import { mergeUiProps } from '../uiProps'

interface NarrowLayoutProps extends ComponentProps<'div'> {
  /** Keeps lines at a length that reads well; the setting "chat.narrow_mode". */
  narrowMode?: boolean
  withSidePadding?: boolean
}

/** The centred column in which a conversation stands. */
export function NarrowLayout({
  narrowMode = false,
  withSidePadding = false,
  className,
  ...rest
}: NarrowLayoutProps) {
  return (
    <div
      className={cn(
        'mx-auto w-full transition-[max-width] duration-200',
        narrowMode ? 'max-w-[800px]' : 'max-w-full',
        withSidePadding && 'px-6',
        className,
      )}
      {...mergeUiProps(rest, 'ui.narrow-layout')}
    />
  )
}
