import type { ComponentProps } from 'react'

import { cn } from '../classes'

interface TogglePillProps extends ComponentProps<'button'> {
  isOn: boolean
}

/** One of several things in a row that are on or off. */
export const TogglePill = ({ isOn, className, ...rest }: TogglePillProps) => (
  <button
    type="button"
    aria-pressed={isOn}
    className={cn(
      'flex h-7 items-center gap-1.5 rounded-full border px-2.5 text-xs transition-colors',
      isOn ? 'border-primary bg-selected text-primary' : 'text-muted-foreground hover:bg-accent',
      className,
    )}
    {...rest}
  />
)
