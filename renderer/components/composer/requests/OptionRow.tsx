import { ArrowRightIcon } from 'lucide-react'
import type { ReactNode } from 'react'

import { cn, onFirstClick } from '@renderer/components/kit'

interface OptionRowProps {
  label: string
  description?: string
  /** For a choice that can be taken back. */
  isSelected?: boolean
  isDestructive?: boolean
  disabled?: boolean
  /** In place of the arrow. */
  mark?: ReactNode
  onSelect: () => void
}

/** One of the answers to a question. */
export function OptionRow({
  label,
  description,
  isSelected,
  isDestructive,
  disabled,
  mark,
  onSelect,
}: OptionRowProps) {
  return (
    <button
      type="button"
      data-ui="chat.request-option"
      aria-pressed={isSelected}
      disabled={disabled}
      className={cn(
        'group flex min-h-11 w-full items-center gap-3 rounded-xl border px-3 py-1.5 text-left text-sm -outline-offset-2 hover:bg-accent disabled:opacity-50',
        isSelected && 'bg-accent',
      )}
      // A double click would answer the next question, too, which nobody has read.
      onClick={onFirstClick(onSelect)}
    >
      <span className="flex min-w-0 flex-1 flex-col">
        <span className={cn('truncate font-medium', isDestructive && 'text-destructive')}>{label}</span>
        {description && (
          <span className="truncate text-xs text-muted-foreground" title={description}>
            {description}
          </span>
        )}
      </span>
      {mark ?? (
        <ArrowRightIcon
          size={16}
          aria-hidden
          className={cn('shrink-0 opacity-0 group-hover:opacity-60', isSelected && 'opacity-60')}
        />
      )}
    </button>
  )
}
