import type Database from 'better-sqlite3'
import { v5 } from 'uuid'

import { LEGACY_AGENTS_TABLES } from '@shared/data/legacyNames'

import { isUsableId, readTime } from '../../data/migration/legacyValues'
import { findDamagedTables } from '../../data/migration/sources/findDamagedTables'

export type Row = Record<string, unknown>
type Table = (typeof LEGACY_AGENTS_TABLES)[number]

/** The agents database of the previous generation. Any of its tables and columns may be missing. */
export class OldAgentsDatabase {
  private readonly columns = new Map<string, ReadonlySet<string>>()
  /** Tables that can't be read to their end. They count as missing. */
  readonly damaged: readonly Table[]

  constructor(private readonly db: Database.Database) {
    this.damaged = findDamagedTables(db, LEGACY_AGENTS_TABLES)
    for (const table of this.damaged) this.columns.set(table, new Set())
  }

  /** In the order in which the person has arranged them; the newest first where there is none. */
  readAll(table: Table): Row[] {
    if (this.columnsOf(table).size === 0) return []
    const rows = this.db.prepare(`SELECT * FROM ${table}`).all() as Row[]
    const placeOf = ({ sort_order }: Row) => Number(sort_order) || 0
    return rows.sort(
      (a, b) => placeOf(a) - placeOf(b) || (readStamp(b.created_at) ?? 0) - (readStamp(a.created_at) ?? 0),
    )
  }

  count(table: Table): number {
    if (this.columnsOf(table).size === 0) return 0
    return this.db.prepare(`SELECT COUNT(*) FROM ${table}`).pluck().get() as number
  }

  /** The numbers of the messages of each session, from the first said to the last. */
  listMessages(): Map<unknown, number[]> {
    const columns = this.columnsOf('session_messages')
    if (columns.size === 0) return new Map()
    const session = columns.has('session_id') ? 'session_id' : 'NULL'
    const order = ['created_at', 'id'].filter((column) => columns.has(column))
    const rows = this.db
      .prepare(
        `SELECT rowid AS number, ${session} AS session FROM session_messages ORDER BY ${[...order, 'rowid'].join()}`,
      )
      .all() as { number: number; session: unknown }[]
    const listed = Map.groupBy(rows, ({ session }) => session)
    return new Map([...listed].map(([session, found]) => [session, found.map(({ number }) => number)]))
  }

  readMessages(numbers: readonly number[]): Row[] {
    const read = this.db.prepare('SELECT * FROM session_messages WHERE rowid = ?')
    return numbers.map((number) => read.get(number) as Row)
  }

  private columnsOf(table: string): ReadonlySet<string> {
    let columns = this.columns.get(table)
    if (!columns) {
      columns = new Set(
        (this.db.pragma(`table_info(${table})`) as { name: string }[]).map(({ name }) => name),
      )
      this.columns.set(table, columns)
    }
    return columns
  }
}

/** Here some times were kept in seconds. */
export function readStamp(value: unknown): number | undefined {
  const time = readTime(value)
  return time !== undefined && time < 1e10 ? time * 1000 : time
}

/** Folders are named by ids: who begins the migration anew must find those that are there. */
export const newIdOf = (oldId: unknown): string =>
  isUsableId(oldId) ? oldId : v5(`agents:${String(oldId)}`, v5.URL)
