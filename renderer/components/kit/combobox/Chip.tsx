import { XIcon } from 'lucide-react'

interface ChipProps {
  label: string
  removeLabel: string
  disabled: boolean
  onRemove: () => void
}

/** A selected value in a combobox, with a button that removes it. */
export function Chip({ label, removeLabel, disabled, onRemove }: ChipProps) {
  return (
    <span className="flex h-6 max-w-full items-center gap-0.5 rounded-md bg-secondary pr-0.5 pl-2 text-xs text-secondary-foreground">
      <span className="truncate">{label}</span>
      <button
        type="button"
        aria-label={removeLabel}
        disabled={disabled}
        className="flex size-5 shrink-0 items-center justify-center rounded-sm hover:bg-accent"
        // Events stop here, because the combobox around the button opens its list on the same clicks and keys.
        onClick={(event) => {
          event.stopPropagation()
          // The button disappears with the value, and the focus would be lost with it.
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
