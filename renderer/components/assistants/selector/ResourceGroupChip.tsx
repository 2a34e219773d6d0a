/** The group that a resource belongs to. */
export const ResourceGroupChip = ({ name }: { name: string }) => (
  <span
    data-ui="resource-catalog.group-chip"
    className="max-w-28 truncate rounded-full bg-muted px-2 py-0.5 text-xs text-muted-foreground"
  >
    {name}
  </span>
)
