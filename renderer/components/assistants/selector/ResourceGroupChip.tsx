import { cn } from '@renderer/components/kit'

interface ResourceGroupChipProps {
  name: string
  active?: boolean
  onClick?: () => void
}

/** The group that a resource belongs to. */
export function ResourceGroupChip({ name, active = true, onClick }: ResourceGroupChipProps) {
  const look = cn(
    'max-w-28 truncate rounded-full bg-muted px-2 py-0.5 text-xs text-muted-foreground',
    !active && 'opacity-50',
  )
  if (!onClick) {
    return (
      <span data-ui="resource-catalog.group-chip" className={look}>
        {name}
      </span>
    )
  }
  return (
    <button
      type="button"
      data-ui="resource-catalog.group-chip"
      aria-pressed={active}
      className={look}
      onClick={onClick}
    >
      {name}
    </button>
  )
}
