import type { ComponentProps } from 'react'

import { cn } from '../classes'

interface TogglePillProps extends ComponentProps<'button'> {
  isOn: boolean
}

/** A toggle button, for a row of options that can be on or off. */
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
