import type { LucideIcon } from 'lucide-react'
import type { ComponentProps } from 'react'

import { Button } from '@renderer/components/kit'

interface MessageButtonProps extends Omit<ComponentProps<typeof Button>, 'children'> {
  label: string
  icon: LucideIcon
}

/** The browser's own tooltip: with one of ours for each button, messages would take longer to draw. */
export function MessageButton({ label, icon: Glyph, ...rest }: MessageButtonProps) {
  return (
    <Button variant="ghost" size="icon-sm" aria-label={label} title={label} {...rest}>
      <Glyph size={15} aria-hidden />
    </Button>
  )
}
