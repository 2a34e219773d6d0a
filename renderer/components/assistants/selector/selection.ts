type Chosen = string | { id: string }
export type PickerValue = Chosen | readonly Chosen[] | null | undefined

/** The ids that any form of a picker's value names. */
export function extractValueIds(value: PickerValue): string[] {
  if (!value) return []
  const chosen = Array.isArray(value) ? (value as readonly Chosen[]) : [value as Chosen]
  return chosen.map((item) => (typeof item === 'string' ? item : item.id))
}

/** Where a key leads in a list of so many rows; undefined for keys that mean nothing here. */
export function rowAfterKey(key: string, active: number, count: number): number | undefined {
  const targets: Record<string, number> = {
    ArrowDown: active < count - 1 ? active + 1 : 0,
    ArrowUp: active > 0 ? active - 1 : count - 1,
    Home: 0,
    End: count - 1,
  }
  return count > 0 ? targets[key] : undefined
}
