import { isPlainObject } from '@shared/utils/isRecord'

type PlainRecord = Record<string, unknown>

/**
 * `next`, made of as much of `previous` as still holds. What did not change keeps its identity, so that views
 * which compare by identity don't draw again; when nothing changed the answer is `previous` itself.
 */
export function shareStructure<Value>(previous: unknown, next: Value): Value {
  if (Object.is(previous, next)) return next
  if (Array.isArray(previous) && Array.isArray(next)) return shareList(previous, next) as Value
  if (isPlainObject(previous) && isPlainObject(next)) return shareRecord(previous, next) as Value
  return next
}

/** For plain data; everything else is equal only to itself. */
export const isDeepEqual = (left: unknown, right: unknown): boolean =>
  Object.is(shareStructure(left, right), left)

/** Items are found again by their id, wherever they stand now. */
export function shareList<Item>(previous: readonly unknown[], next: Item[]): Item[] {
  let byId: Map<unknown, unknown> | undefined
  const findPrevious = (item: Item, index: number): unknown => {
    const id = idOf(item)
    if (id === undefined || idOf(previous[index]) === id) return previous[index]
    byId ??= new Map(previous.map((other) => [idOf(other), other]))
    return byId.get(id)
  }
  const shared = next.map((item, index) => shareStructure(findPrevious(item, index), item))
  const isSame =
    shared.length === previous.length && shared.every((item, index) => Object.is(item, previous[index]))
  return isSame ? (previous as Item[]) : shared
}

function shareRecord(previous: PlainRecord, next: PlainRecord): PlainRecord {
  const entries = Object.entries(next).map(
    ([key, value]) => [key, shareStructure(previous[key], value)] as const,
  )
  const isSame =
    entries.length === Object.keys(previous).length &&
    entries.every(([key, value]) => Object.hasOwn(previous, key) && Object.is(value, previous[key]))
  return isSame ? previous : Object.fromEntries(entries)
}

/** The item's own id, or that of the first record in it, as in { message: { id } }. */
function idOf(item: unknown): unknown {
  if (!isPlainObject(item)) return undefined
  if (item['id'] !== undefined) return item['id']
  for (const key in item) if (isPlainObject(item[key])) return item[key]['id']
  return undefined
}
