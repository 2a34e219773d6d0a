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

/** For drawings that suit the theme. */
export function TransparentHost({ className, ...rest }: ComponentProps<'div'>) {
  return <WhiteHost className={cn('[--shadow-host-background-color:transparent]', className)} {...rest} />
}

/** For drawings of unknown ink: whoever draws without a ground thinks of white paper. */
export function PaperHost({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <TransparentHost className={cn('dark:[--shadow-host-background-color:white]', className)} {...rest} />
  )
}
