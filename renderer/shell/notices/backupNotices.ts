import { getI18n } from 'react-i18next'

import { formatErrorMessage } from '../../services/errors'
import { ipcApi } from '../../services/ipcApi'
import { loggerService } from '../../services/LoggerService'
import { preferenceService } from '../../services/PreferenceService'

const logger = loggerService.withContext('Backup')

const KNOWN_FAILURES: [pattern: RegExp, textKey: string][] = [
  [/another backup or restore is running/i, 'error.backup.busy'],
  [/not from Vorelith|metadata\.json/i, 'error.backup.not_this_app'],
  [/unsupported (v1 )?backup/i, 'error.backup.unsupported_version'],
  [/backup file not found/i, 'error.backup.not_found'],
  [/live database is damaged/i, 'error.backup.damaged_data'],
  [/inside application data/i, 'error.backup.own_folder'],
  [/no space left|disk quota exceeded|disk is full|not enough free space/i, 'error.backup.disk_full'],
  [
    /read-only file system|(?:EACCES|EPERM).*\.part/i,
    'settings.data.local.directory.select_error_write_permission',
  ],
  [/server answered 507/i, 'error.backup.server_full'],
  [/server answered 401/i, 'error.backup.wrong_password'],
  // What was cut off has lost the list of its files, which stands at the end.
  [/central directory/i, 'error.backup.incomplete'],
  [/metadata is incomplete|integrity check failed|is damaged|holds no database/i, 'error.backup.incomplete'],
]

/** Why a backup or a restore has failed, for the user. */
export function getLocalizedBackupErrorMessage(error: unknown): string {
  const message = typeof error === 'string' ? error : formatErrorMessage(error)
  const known = KNOWN_FAILURES.find(([pattern]) => pattern.test(message))
  return known ? getI18n().t(known[1]) : message
}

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
