import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readdir, rm } from 'node:fs/promises'
import path from 'node:path'

import { application } from '../core/application'
import { loggerService } from '../core/logger'

const logger = loggerService.withContext('BackupManager')

interface WorkFolder {
  folder: string
  [Symbol.asyncDispose](): Promise<void>
}

/**
 * A folder for one operation, gone when that ends. It lies on the disk of the user data: the system's own temporary
 * folder may be small, or in memory.
 */
export async function createWorkFolder(): Promise<WorkFolder> {
  const folder = path.join(application.getPath('feature.backup.restore.staging'), randomUUID())
  await mkdir(folder, { mode: 0o700 })
  return {
    folder,
    [Symbol.asyncDispose]: () => rm(folder, { recursive: true, force: true, maxRetries: 5 }),
  }
}

/** What earlier starts were killed over. Data that a restore has put aside are never among it. */
export async function removeLeftWorkFolders(): Promise<void> {
  const root = application.getPath('feature.backup.restore.staging')
  for (const name of await readdir(root)) {
    const folder = path.join(root, name)
    if (existsSync(path.join(folder, 'aside')))
      logger.warn('Data of an unfinished restore are kept', { folder })
    else await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
