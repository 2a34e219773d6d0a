import type { ComponentProps } from 'react'

import { cn } from '@renderer/components/kit'

/** A dashed line across the conversation, with words in its middle. */
export const LabelledRule = ({ className, children, ...rest }: ComponentProps<'div'>) => (
  <div
    className={cn(
      'flex w-full items-center gap-3 text-xs text-muted-foreground select-none',
      'before:flex-1 before:border-t before:border-dashed before:border-input',
      'after:flex-1 after:border-t after:border-dashed after:border-input',
      className,
    )}
    {...rest}
  >
    {children}
  </div>
)
