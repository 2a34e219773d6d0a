import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'

import { openDatabase, type Db } from './connection'
import { applyMigrations } from './migrations'

export const MIGRATIONS = join(import.meta.dirname, '../../../migrations')

/** A migrated, empty database of its own for one test. */
export function testDatabase(file = join(testFolder(), 'test.sqlite')): Db {
  const db = openDatabase(file)
  onTestFinished(() => void db.$client.close())
  applyMigrations(db, MIGRATIONS)
  return db
}

export function testFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'vorelith-db-'))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  return folder
}
