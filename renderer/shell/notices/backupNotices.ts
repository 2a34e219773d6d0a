import { ipcApi } from '../../services/ipcApi'
import { loggerService } from '../../services/LoggerService'
import { preferenceService } from '../../services/PreferenceService'

const logger = loggerService.withContext('Backup')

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
