import { XIcon } from 'lucide-react'

interface ChipProps {
  label: string
  removeLabel: string
  disabled: boolean
  onRemove: () => void
}

/** A chosen value that can be taken back. */
export function Chip({ label, removeLabel, disabled, onRemove }: ChipProps) {
  return (
    <span className="flex h-6 max-w-full items-center gap-0.5 rounded-md bg-secondary pr-0.5 pl-2 text-xs text-secondary-foreground">
      <span className="truncate">{label}</span>
      <button
        type="button"
        aria-label={removeLabel}
        disabled={disabled}
        className="flex size-5 shrink-0 items-center justify-center rounded-sm hover:bg-accent"
        // The field around it opens the list by the same press and the same keys.
        onClick={(event) => {
          event.stopPropagation()
          // The button goes with the value, and would take the focus along.
          event.currentTarget.closest<HTMLElement>('[role=combobox]')?.focus()
          onRemove()
        }}
        onKeyDown={(event) => event.stopPropagation()}
      >
        <XIcon size={12} aria-hidden />
      </button>
    </span>
  )
}
