import { sanitizeFilename } from '@shared/data/file'
import type { BackupTarget } from '@shared/ipc/backup'
import { getI18n } from 'react-i18next'

import { popup, toast } from '@renderer/components/kit'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { notifyOfBackup } from '@renderer/shell/notices/backupNotices'

const logger = loggerService.withContext('BackupService')

/** How the latest backup went takes the place of how the one before did, which may stand there as a failure. */
export const outcomeKey = (place: BackupTarget | 'chosenFolder'): string => `backup:${place}`

/** Into a folder that the user picks now; false when they pick none. */
export async function backUpToChosenFolder(skipFiles: boolean): Promise<boolean> {
  const folder = await window.api.file.selectFolder()
  if (!folder) return false
  await ipcApi.request('backup.create_in_folder', { folder, skipFiles })
  toast.success({ key: outcomeKey('chosenFolder'), title: getI18n().t('message.backup.success') })
  return true
}

/** With the settings of the target. It tells by itself how it went, and answers whether it went well. */
export async function backUpToTarget(target: BackupTarget, customName = ''): Promise<boolean> {
  const { t } = getI18n()
  const key = outcomeKey(target)
  try {
    // An empty name is left to the main process, and so is the ending.
    const fileName = sanitizeFilename(customName.trim())
    const { cleanupFailed } = await ipcApi.request('backup.create', { target, ...(fileName && { fileName }) })
    if (cleanupFailed) {
      toast.warning({ key, title: t('message.backup.cleanup_failed') })
      return true
    }
    if (target !== 'nutstore')
      void notifyOfBackup('success', t('common.success'), t('message.backup.success'))
    if (target !== 'local') toast.success({ key, title: t('message.backup.success') })
    return true
  } catch (error) {
    logger.error(`[Backup] ${target}: Error making a backup:`, error)
    const title = t('message.backup.failed')
    const reason = formatErrorMessage(error)
    if (target === 'local') void popup.error({ title, content: reason })
    else {
      void notifyOfBackup('error', title, reason)
      // Whoever has gone to do something else must find it.
      toast.error({ key, title, description: reason, timeout: 0 })
    }
    return false
  }
}
