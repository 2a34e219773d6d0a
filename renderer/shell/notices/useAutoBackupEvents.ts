import type { AutoBackupEvent, RestoreOutcome } from '@shared/ipc/backup'
import { useEffect } from 'react'
import { getI18n } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { notifyOfBackup } from '@renderer/shell/notices/backupNotices'

const logger = loggerService.withContext('AutoBackupEvents')

/** Says what has become of the backups that are made by themselves. */
export function useAutoBackupEvents(): void {
  useEffect(() => {
    const shown = new Set<number>()
    const show = ({ id, type, status, errorMessage: message, errorCode: code }: AutoBackupEvent) => {
      if (shown.has(id)) return
      shown.add(id)
      const { t } = getI18n()
      if (status === 'succeeded') {
        if (type === 'webdav' || type === 's3')
          void notifyOfBackup('success', t('common.success'), t('message.backup.success'))
        return
      }
      if (status === 'warning') toast.warning(t('message.backup.cleanup_failed'))
      else {
        const description = message && formatErrorMessage({ message, code })
        // It stays until somebody is there to read it, and the next one takes its place.
        toast.error({ key: `backup:${type}`, timeout: 0, title: t('message.backup.failed'), description })
      }
      ipcApi
        .request('backup.acknowledge_auto_sync_notification', { type, id })
        .catch((error: unknown) => logger.warn('Failed to acknowledge a notice', error))
    }

    const stop = ipcApi.on('backup.auto_sync_state_changed', show)
    ipcApi.request('backup.get_auto_sync_state').then(
      ({ pendingNotifications }) => pendingNotifications.forEach(show),
      (error: unknown) => logger.error('Failed to get the state of automatic backups', error),
    )
    return stop
  }, [])
}

/** Whoever restores a backup sees the program end, and hears from the next one what has come of it. */
export function useRestoreOutcome(): void {
  useEffect(() => {
    const tell = async () => {
      const outcome = await ipcApi.request('backup.get_restore_outcome')
      if (!outcome) return
      showOutcome(outcome)
      await ipcApi.request('backup.acknowledge_restore_outcome')
    }
    tell().catch((error: unknown) => logger.error('Failed to tell how the restore ended', error))
  }, [])
}

function showOutcome({ state, reason, switchedOff }: RestoreOutcome): void {
  const { t } = getI18n()
  const title = t('restore.outcome.completed')
  if (state === 'completed' && switchedOff)
    return void toast.info({ title, description: t('restore.outcome.switched_off'), timeout: 0 })
  if (state === 'completed') return void toast.success(title)
  toast.error({ title: t('restore.outcome.unchanged'), description: reason, timeout: 0 })
}
