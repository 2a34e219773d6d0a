import type { LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'

import { Button, Tooltip } from '@renderer/components/kit'

interface StatusHeaderProps {
  icon: LucideIcon
  /** What is read out, where that is more than the text. */
  label?: string
  text: string
  /** Its buttons. */
  children: ReactNode
}

/** Says above the text what will become of it. */
export function StatusHeader({ icon: Glyph, text, label = text, children }: StatusHeaderProps) {
  return (
    <div
      data-ui="chat.composer-surface.status"
      role="status"
      aria-live="polite"
      aria-label={label}
      className="flex items-center gap-2 border-b py-1 pr-2 pl-4 text-sm text-muted-foreground"
    >
      <Glyph aria-hidden size={14} className="shrink-0" />
      {/* Some screen readers say the label and the text, unless they are the same. */}
      <span className="sr-only">{label}</span>
      <span aria-hidden className="flex-1">
        {text}
      </span>
      {children}
    </div>
  )
}

interface StatusButtonProps {
  icon: LucideIcon
  label: string
  onClick: () => void
}

export function StatusButton({ icon: Glyph, label, onClick }: StatusButtonProps) {
  return (
    <Tooltip content={label}>
      <Button variant="ghost" size="icon" className="size-7" aria-label={label} onClick={onClick}>
        <Glyph aria-hidden />
      </Button>
    </Tooltip>
  )
}
