import type { backupRoutes } from '@shared/ipc/backup'
import type { HandlersOf } from '@shared/ipc/define'

import { application } from '../core/application'
import { readBackupPassphrase, writeBackupPassphrase } from '../data/db/carriedKeys'
import { backUpIntoFolder, backupManager, deleteBackup, listBackups } from './BackupManager'
import { forgetRestoreOutcome, readRestoreOutcome } from './restore/outcome'

export const backupHandlers: HandlersOf<typeof backupRoutes> = {
  async 'backup.create'({ target, fileName }) {
    const { result, cleanupError } = await backupManager.backUpTo(target, { fileName })
    application.get('AutoBackupService').recordManualBackupCompletion(target)
    return { result, cleanupFailed: cleanupError !== null }
  },
  async 'backup.create_in_folder'({ folder, fileName, skipFiles }) {
    return { path: (await backUpIntoFolder(folder, fileName, skipFiles)).result }
  },
  'backup.list': ({ target }) => listBackups(target),
  'backup.delete': ({ target, fileName }) => deleteBackup(target, fileName),
  'backup.restore': (source) => restartUnlessWaiting(backupManager.restore(source)),
  'backup.continue_restore': ({ passphrase }) =>
    restartUnlessWaiting(backupManager.continueRestore(passphrase)),
  'backup.cancel_restore': () => backupManager.cancelRestore(),
  'backup.get_restore_outcome': () => readRestoreOutcome(),
  'backup.acknowledge_restore_outcome': () => forgetRestoreOutcome(),

  'backup.has_passphrase': () => readBackupPassphrase(application.get('DbService').getDb()) !== undefined,
  'backup.set_passphrase': ({ passphrase }) =>
    writeBackupPassphrase(application.get('DbService').getDb(), passphrase),

  'backup.get_auto_sync_state': () => application.get('AutoBackupService').getStateSnapshot(),
  'backup.acknowledge_auto_sync_notification': ({ type, id }) =>
    application.get('AutoBackupService').acknowledgeNotification(type, id),
}

/** Nothing can be written any more when all is ready, so the program starts anew by itself. */
async function restartUnlessWaiting(restoring: ReturnType<typeof backupManager.restore>) {
  const progress = await restoring
  return progress.needs === 'restart' ? application.restart() : progress
}
