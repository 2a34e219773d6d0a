import { and, asc, desc, eq, gt, lt, or, type SQL, type SQLWrapper } from 'drizzle-orm'
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core'

/**
 * Pages of long lists end at a row, and the next page starts strictly after it, so rows that come or go
 * meanwhile make no gap and no repeat. A cursor is the row's sort key and id as text.
 *
 * The key must not be empty: an empty one reads as "first page".
 */
interface KeysetCursor<Key> {
  key: Key
  id: string
}

type Direction = 'asc' | 'desc'

export const encodeCursor = (key: string | number, id: string): string => `${encodeURIComponent(key)}:${id}`

/** Null, the first page, for whatever isn't a cursor of this list. */
export function parseCursor<Key>(
  cursor: string | null | undefined,
  parseKey: (text: string) => Key | null,
): KeysetCursor<Key> | null {
  const [, encodedKey, id] = /^([^:]+):(.+)$/s.exec(cursor ?? '') ?? []
  if (!encodedKey || !id) return null
  const text = decode(encodedKey)
  const key = text === null ? null : parseKey(text)
  return key === null ? null : { key, id }
}

/** The key parser of lists that are sorted by a time or another number. */
export function parseNumberKey(text: string): number | null {
  const value = text.trim() ? Number(text) : NaN
  return Number.isFinite(value) ? value : null
}

/** Read one row more than the page holds: it tells that another page follows. */
export function keysetOrdering<Key extends string | number>(
  keyColumn: SQLWrapper,
  idColumn: SQLiteColumn,
  { major, tie }: { major: Direction; tie: Direction },
): { where: (cursor: KeysetCursor<Key>) => SQL; orderBy: [SQL, SQL] } {
  const beyond = { asc: gt, desc: lt }
  const order = { asc, desc }
  return {
    where: ({ key, id }) =>
      or(beyond[major](keyColumn, key), and(eq(keyColumn, key), beyond[tie](idColumn, id)))!,
    orderBy: [order[major](keyColumn), order[tie](idColumn)],
  }
}

/** Of rows that were read with one too many: those of the page, and the last of them when another page follows. */
export function cutPage<Row>(rows: readonly Row[], limit = Infinity): { page: Row[]; last?: Row } {
  const page = rows.slice(0, limit)
  return { page, last: rows.length > limit ? page.at(-1) : undefined }
}

function decode(text: string): string | null {
  try {
    return decodeURIComponent(text)
  } catch {
    // Someone else's text, so the list begins anew.
    return null
  }
}
