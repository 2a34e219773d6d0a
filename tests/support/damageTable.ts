import { closeSync, openSync, writeSync } from 'node:fs'

import Database from 'better-sqlite3'

const PAGE_BYTES = 4096

/** As a bad disk does it: the table is still there, and whoever reads it finds noise. */
export function damageTable(databaseFile: string, table: string): void {
  const database = new Database(databaseFile, { fileMustExist: true })
  database.pragma('wal_checkpoint(TRUNCATE)')
  const rootPage = database
    .prepare<[string], number>('SELECT rootpage FROM sqlite_master WHERE name = ?')
    .pluck()
    .get(table)!
  database.close()
  const file = openSync(databaseFile, 'r+')
  writeSync(file, Buffer.alloc(PAGE_BYTES, 7), 0, PAGE_BYTES, (rootPage - 1) * PAGE_BYTES)
  closeSync(file)
}
