import type { BackupState } from '@shared/data/cache'
import type { BackupTarget } from '@shared/ipc/backup'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../core/application'
import { loggerService } from '../core/logger'
import { backupManager, BackupOperationBusyError } from './BackupManager'
import { codeOf } from './failures'

const logger = loggerService.withContext('BackupState')

/** How the backups of each target are doing, for the settings and for those that are made by themselves. */
export const readBackupState = (target: BackupTarget): BackupState =>
  application.get('CacheService').getShared(`backup.state.${target}`) ?? { isRunning: false }

function change(target: BackupTarget, changes: Partial<BackupState>): void {
  const state = { ...readBackupState(target), ...changes }
  application.get('CacheService').setShared(`backup.state.${target}`, state)
}

/** Only what is stored counts as a backup. */
export async function followBackup<Result extends { cleanupError: Error | null }>(
  target: BackupTarget,
  backUp: () => Promise<Result>,
): Promise<Result> {
  const { isRunning } = readBackupState(target)
  change(target, { isRunning: true })
  try {
    const result = await backUp()
    const failure = result.cleanupError ? 'cleanup_failed' : undefined
    change(target, { isRunning: false, lastTime: Date.now(), failure, failureCode: undefined })
    return result
  } catch (error) {
    if (error instanceof BackupOperationBusyError) change(target, { isRunning })
    else if ((error as Error).name === 'AbortError') change(target, { isRunning: false })
    else change(target, { isRunning: false, failure: getErrorMessage(error), failureCode: codeOf(error) })
    throw error
  }
}

/** Goes up when a target is another one, so that no late answer is taken for the new one's. */
const versions = new Map<BackupTarget, number>()

/** Asks the target, unless it is known. Where it can't be reached, nothing is known. */
export async function findLastBackup(target: BackupTarget): Promise<void> {
  if (readBackupState(target).lastTime !== undefined) return
  const version = versions.get(target)
  try {
    const lastTime = (await backupManager.findLastTime(target)) ?? null
    // One may have been made meanwhile.
    if (versions.get(target) === version && readBackupState(target).lastTime === undefined) {
      change(target, { lastTime })
    }
  } catch (error) {
    logger.debug('The last backup is not known; the next one tells why', { target }, error)
  }
}

/** The target is another one now, or has lost an archive. */
export async function findLastBackupAnew(target: BackupTarget): Promise<void> {
  versions.set(target, (versions.get(target) ?? 0) + 1)
  change(target, { lastTime: undefined, failure: undefined, failureCode: undefined })
  await findLastBackup(target)
}
