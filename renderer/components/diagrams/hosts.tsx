import type { ComponentProps } from 'react'

import { cn } from '@renderer/components/kit'

/** For drawings in black on nothing. */
export function WhiteHost({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      className={cn(
        // The code block around it has a frame.
        'min-h-8 cursor-grab [--shadow-host-border:none] group-data-toolbar:min-h-26',
        // It keeps its width, by which the next picture is drawn.
        'group-data-failed:invisible group-data-failed:absolute group-data-failed:w-full',
        className,
      )}
      {...rest}
    />
  )
}

/** For drawings that suit the theme, or have a ground of their own. */
export function TransparentHost({ className, ...rest }: ComponentProps<'div'>) {
  return <WhiteHost className={cn('[--shadow-host-background-color:transparent]', className)} {...rest} />
}
