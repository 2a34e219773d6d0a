import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'

import { application } from '../../core/application'
import { wasDamagedLately } from '../../data/db/damagedDatabase'

/** Whether what no row knows may get its rows back: from the next start, or from a person who has lost the database. */
export const mayGetRowsBack = (): boolean =>
  hasPendingRestore() || wasDamagedLately(application.getPath('app.database.file')) || hasLegacyRows()

/** Files that weren't taken over are still in the records of the previous generation, until these are cleared away. */
const hasLegacyRows = (): boolean =>
  existsSync(path.join(application.getPath('app.userdata'), 'Local Storage/leveldb'))

/** Whether the next start replaces the data by a backup. Until then nothing may be cleared away. */
export function hasPendingRestore(): boolean {
  const journal = application.getPath('feature.backup.restore.file')
  if (!existsSync(journal)) return false
  try {
    const { state } = JSON.parse(readFileSync(journal, 'utf8')) as { state?: string }
    return !['completed', 'failed', 'expired'].includes(state ?? '')
  } catch {
    return true // Nobody knows what it wanted, so nothing is cleared away.
  }
}
