interface Dated {
  createdAt?: string
  updatedAt?: string
}

/** Storing a new record may touch it once more. */
const TOLERANCE_MS = 1000

/** Nothing has happened in it. A message that comes within a second escapes this, so ask the content as well. */
export function isUntouchedSinceCreation({ createdAt, updatedAt }: Dated): boolean {
  if (!createdAt || !updatedAt) return false
  const age = Date.parse(updatedAt) - Date.parse(createdAt)
  return Number.isFinite(age) ? Math.abs(age) <= TOLERANCE_MS : createdAt === updatedAt
}

/** The first of them when several are equally new. */
export function findLatestUpdated<Item extends Dated>(items: readonly Item[]): Item | undefined {
  const timeOf = ({ updatedAt }: Dated) => Date.parse(updatedAt ?? '') || -Infinity
  return items.reduce<Item | undefined>(
    (latest, item) => (latest && timeOf(item) <= timeOf(latest) ? latest : item),
    undefined,
  )
}
