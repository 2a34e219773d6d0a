import { kindOf } from '@shared/errors/failureKinds'
import Database from 'better-sqlite3'
import { existsSync, readdirSync, renameSync, statSync } from 'node:fs'
import path from 'node:path'

import { application } from '../../core/application'
import { untilFreeSync } from '../../core/atomicFiles/heldFiles'
import { MendableStartError } from '../../core/lifecycle'

const ASIDE = '.damaged-'
const KEEP_FILES_MS = 30 * 24 * 60 * 60_000

/** SQLite takes a file that has lost its content for a new database, and then all kept files for nobody's. */
export function refuseEmptied(file: string): void {
  if (statSync(file, { throwIfNoEntry: false })?.size !== 0 || !hasEverHeldData()) return
  throw new Database.SqliteError('The file of the database is empty', 'SQLITE_NOTADB')
}

/** A first start that was cut short leaves an empty file, too. */
function hasEverHeldData(): boolean {
  const files = application.getPath('feature.files.data')
  const hasStarted = existsSync(application.getPath('app.userdata', 'version.log'))
  return hasStarted || (existsSync(files) && readdirSync(files).length > 0)
}

export const isDamage = (error: unknown): boolean =>
  error instanceof Error && kindOf(error) === 'data_damaged'

/** For a database that can't be read any more: without a way out nobody could even restore a backup. */
export function offerNewDatabase(file: string, error: unknown): unknown {
  if (!isDamage(error)) return error
  return new MendableStartError(
    'The file with your chats and settings is damaged. "Begin Anew" puts it aside and starts with empty data. You can then restore a backup in the settings.',
    { button: 'Begin Anew', apply: () => putAside(file) },
    { cause: error },
  )
}

/**
 * Makes room for another database. This one goes last: a new one would take the log of the old one for its own.
 */
export function putAside(file: string): void {
  const aside = file + ASIDE + Date.now()
  for (const ending of ['-wal', '-shm', '']) {
    if (existsSync(file + ending)) untilFreeSync(() => renameSync(file + ending, aside + ending))
  }
}

/** The new database knows no files, and those of the old one are still needed when a backup is restored. */
export function wasDamagedLately(file: string): boolean {
  const start = path.basename(file) + ASIDE
  return readdirSync(path.dirname(file)).some(
    (name) =>
      name.startsWith(start) && Date.now() - Number.parseInt(name.slice(start.length)) < KEEP_FILES_MS,
  )
}
