import { mkdirSync } from 'node:fs'
import path from 'node:path'

import Database from 'better-sqlite3'

type SqlValue = string | number | bigint | boolean | Uint8Array | null
type Row = Record<string, unknown>

export interface SqlExecutor {
  /** A statement that gives rows changes nothing, and one that changes something gives none. */
  execute<Found = Row>(sql: string, values?: readonly SqlValue[]): { rows: Found[]; changes: number }
}

/** Below these a file isn't worth packing anew. */
const VACUUM_MIN_FREELIST_RATIO = 0.25
const VACUUM_MIN_FREED_BYTES = 8 * 1024 * 1024

/** One open index file. */
export class BetterSqlite3Driver implements SqlExecutor {
  private readonly statements = new Map<string, Database.Statement>()
  private readonly database: Database.Database

  constructor(database: Database.Database) {
    this.database = database
  }

  execute<Found = Row>(sql: string, values: readonly SqlValue[] = []): { rows: Found[]; changes: number } {
    this.assertOpen()
    let statement = this.statements.get(sql)
    if (!statement) this.statements.set(sql, (statement = this.database.prepare(sql)))
    const bound = values.map(toBindable)
    if (statement.reader) return { rows: statement.all(...bound) as Found[], changes: 0 }
    return { rows: [], changes: statement.run(...bound).changes }
  }

  /** Several statements without values. */
  run(sql: string): void {
    this.assertOpen()
    this.database.exec(sql)
  }

  transaction<Result>(work: (executor: SqlExecutor) => Result): Result {
    this.assertOpen()
    return this.database.transaction(() => work(this)).immediate()
  }

  /** Gives the space of deleted rows back, when it is worth the effort. */
  reclaim(before: readonly string[] = []): { vacuumed: boolean; reclaimedBytes: number } {
    this.checkpoint()
    const pages = this.pragma('page_count')
    const size = this.pragma('page_size')
    const free = this.pragma('freelist_count')
    const ratio = pages === 0 ? 0 : free / pages
    if (ratio < VACUUM_MIN_FREELIST_RATIO || free * size < VACUUM_MIN_FREED_BYTES) {
      return { vacuumed: false, reclaimedBytes: 0 }
    }
    for (const statement of before) this.run(statement)
    this.checkpoint()
    this.run('VACUUM')
    this.checkpoint()
    return { vacuumed: true, reclaimedBytes: Math.max(0, pages - this.pragma('page_count')) * size }
  }

  checkpoint(): void {
    this.assertOpen()
    this.database.pragma('wal_checkpoint(TRUNCATE)')
  }

  isClosed = (): boolean => !this.database.open

  close(): void {
    this.statements.clear()
    if (this.database.open) this.database.close()
  }

  private pragma(name: string): number {
    return Number(this.database.pragma(name, { simple: true }) ?? 0)
  }

  private assertOpen(): void {
    if (!this.database.open) throw new Error('Knowledge index store driver is closed')
  }
}

export function openBetterSqlite3IndexDriver(file: string): BetterSqlite3Driver {
  mkdirSync(path.dirname(file), { recursive: true })
  const database = new Database(file)
  try {
    database.pragma('busy_timeout = 5000')
    database.pragma('synchronous = NORMAL')
    database.pragma('foreign_keys = ON')
    database.pragma('journal_mode = WAL')
    // What is deleted leaves the file, too.
    database.pragma('secure_delete = ON')
  } catch (error) {
    database.close()
    throw error
  }
  return new BetterSqlite3Driver(database)
}

const toBindable = (value: SqlValue) =>
  typeof value === 'boolean'
    ? Number(value)
    : value instanceof Uint8Array && !Buffer.isBuffer(value)
      ? Buffer.from(value.buffer, value.byteOffset, value.byteLength)
      : value
