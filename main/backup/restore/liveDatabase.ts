import Database from 'better-sqlite3'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, statSync } from 'node:fs'
import path from 'node:path'

import { application } from '../../core/application'
import { hash } from '../../core/atomicFiles/contentHash'
import type { MigrationChain } from './journal'

/** Differs whenever anything was written. What still stands in the log counts too. */
export async function fingerprintOf(database: string): Promise<string> {
  if (!existsSync(database)) return 'none'
  const log = statSync(`${database}-wal`, { throwIfNoEntry: false })?.size ?? 0
  return log > 0 ? `with a log of ${log} bytes` : hash(database)
}

export function integrityCheck(file: string): void {
  const database = new Database(file, { fileMustExist: true })
  try {
    const result = database.pragma('integrity_check', { simple: true })
    if (result !== 'ok') throw new Error(`integrity_check on the promoted DB failed: ${String(result)}`)
  } finally {
    database.close()
  }
}

/** Whether this version knows all that was done to the database. */
export function chainIsBundledPrefix(chain: MigrationChain): boolean {
  const folder = application.getPath('app.database.migrations')
  const { entries } = JSON.parse(readFileSync(path.join(folder, 'meta/_journal.json'), 'utf8')) as {
    entries: { tag: string; when: number }[]
  }
  return chain.every(({ folderMillis, hash: applied }, index) => {
    const shipped = entries[index]
    if (shipped?.when !== folderMillis) return false
    const sql = readFileSync(path.join(folder, `${shipped.tag}.sql`), 'utf8')
    return createHash('sha256').update(sql).digest('hex') === applied
  })
}
