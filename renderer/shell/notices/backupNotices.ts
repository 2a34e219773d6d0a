import { type BackupErrorCode, backupErrorCodes } from '@shared/ipc/backup'
import { getI18n } from 'react-i18next'

import { formatErrorMessage } from '../../services/errors'
import { ipcApi } from '../../services/ipcApi'
import { loggerService } from '../../services/LoggerService'
import { preferenceService } from '../../services/PreferenceService'

const logger = loggerService.withContext('Backup')

const REASONS: Record<BackupErrorCode, string> = {
  [backupErrorCodes.BUSY]: 'error.backup.busy',
  [backupErrorCodes.NOT_FOUND]: 'error.backup.not_found',
  [backupErrorCodes.NOT_THIS_APP]: 'error.backup.not_this_app',
  [backupErrorCodes.UNSUPPORTED_VERSION]: 'error.backup.unsupported_version',
  [backupErrorCodes.INCOMPLETE]: 'error.backup.incomplete',
  [backupErrorCodes.DAMAGED_DATA]: 'error.backup.damaged_data',
  [backupErrorCodes.OWN_FOLDER]: 'error.backup.own_folder',
  [backupErrorCodes.NO_FOLDER]: 'error.file.missing',
  [backupErrorCodes.NOT_WRITABLE]: 'settings.data.local.directory.select_error_write_permission',
  [backupErrorCodes.DISK_FULL]: 'error.backup.disk_full',
  [backupErrorCodes.SERVER_FULL]: 'error.backup.server_full',
  [backupErrorCodes.WRONG_ADDRESS]: 'setup.service.unreachable',
  [backupErrorCodes.WRONG_PASSWORD]: 'error.backup.wrong_password',
  [backupErrorCodes.WRONG_PAIRING_CODE]: 'settings.data.lan.refused',
}

/** Why a backup or a restore has failed, for the user. */
export function getLocalizedBackupErrorMessage(error: unknown): string {
  const { code } = error as { code?: BackupErrorCode }
  const textKey = code && REASONS[code]
  return textKey ? getI18n().t(textKey) : formatErrorMessage(error)
}

/** The same failure in words for the user. */
export const explainBackupFailure = (error: unknown): Error =>
  new Error(getLocalizedBackupErrorMessage(error), { cause: error })

/** A notice of the desktop, unless the user has switched them off. */
export async function notifyOfBackup(
  type: 'success' | 'error',
  title: string,
  message: string,
): Promise<void> {
  if (!(await preferenceService.get('app.notification.backup.enabled'))) return
  const notification = { id: crypto.randomUUID(), timestamp: Date.now(), silent: false, source: 'backup' }
  await ipcApi
    .request('notification.send', { ...notification, type, title, message })
    .catch((error: unknown) => logger.warn('Failed to send a notice', error))
}
