import type { backupRoutes } from '@shared/ipc/backup'
import type { HandlersOf } from '@shared/ipc/define'

import { application } from '../core/application'
import { loggerService } from '../core/logger'
import { readBackupPassphrase, writeBackupPassphrase } from '../data/db/carriedKeys'
import { createBackupFileName, createSingleFileName } from './archiveNames'
import { backUpIntoFolder, backupManager, deleteBackup, listBackups } from './BackupManager'
import { findLastBackup, findLastBackupAnew, followBackup } from './backupState'
import { forgetRestoreOutcome, readRestoreOutcome } from './restore/outcome'
import { createNutstoreFolder, listNutstoreFolder } from './targets/openTarget'

const logger = loggerService.withContext('BackupManager')

export const backupHandlers: HandlersOf<typeof backupRoutes> = {
  'backup.suggest_name': () => createBackupFileName(),
  async 'backup.create'({ target, fileName }) {
    const { result, cleanupError } = await followBackup(target, () =>
      backupManager.backUpTo(target, { fileName }),
    )
    try {
      application.get('AutoBackupService').recordManualBackupCompletion(target)
    } catch (error) {
      // The backup is safe all the same.
      logger.error('The next automatic backup does not count from this one', error)
    }
    return { result, cleanupFailed: cleanupError !== null }
  },
  async 'backup.create_in_folder'({ folder, skipFiles }) {
    return { path: (await backUpIntoFolder(folder, createSingleFileName(folder), skipFiles)).result }
  },
  'backup.list': ({ target }) => listBackups(target),
  'backup.list_nutstore_folder': ({ folder }) => listNutstoreFolder(folder),
  'backup.create_nutstore_folder': ({ folder }) => createNutstoreFolder(folder),
  async 'backup.delete'({ target, fileName }) {
    await deleteBackup(target, fileName)
    void findLastBackupAnew(target)
  },
  'backup.find_last': ({ target }) => findLastBackup(target),
  'backup.restore': (source) => restartUnlessWaiting(backupManager.restore(source)),
  'backup.continue_restore': ({ passphrase }) =>
    restartUnlessWaiting(backupManager.continueRestore(passphrase)),
  'backup.cancel_restore': () => backupManager.cancelRestore(),
  'backup.get_restore_outcome': () => readRestoreOutcome(),
  'backup.acknowledge_restore_outcome': () => forgetRestoreOutcome(),

  'backup.has_passphrase': () => readBackupPassphrase(application.get('DbService').getDb()) !== undefined,
  'backup.set_passphrase': ({ passphrase }) =>
    writeBackupPassphrase(application.get('DbService').getDb(), passphrase),

  'backup.get_auto_sync_state': () => ({
    pendingNotifications: application.get('AutoBackupService').getPendingNotifications(),
  }),
  'backup.acknowledge_auto_sync_notification': ({ type, id }) =>
    application.get('AutoBackupService').acknowledgeNotification(type, id),
}

/** Nothing can be written any more when all is ready, so the program starts anew by itself. */
async function restartUnlessWaiting(restoring: ReturnType<typeof backupManager.restore>) {
  const progress = await restoring
  if (progress.needs === 'passphrase') return progress
  void application.restart()
  return undefined
}
