import type { AutoBackupEvent, BackupTarget, RestoreOutcome } from '@shared/ipc/backup'
import { useEffect } from 'react'
import { getI18n } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import { getLocalizedBackupErrorMessage, notifyOfBackup, setBackupSyncState } from '@renderer/services/backup'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('AutoBackupEvents')

/** Follows the backups that are made by themselves, and says what has gone wrong. */
export function useAutoBackupEvents(): void {
  useEffect(() => {
    const lastIds = new Map<BackupTarget, number>()
    const shown = new Set<number>()

    const apply = (event: AutoBackupEvent): boolean => {
      if (event.id <= (lastIds.get(event.type) ?? 0)) return false
      lastIds.set(event.type, event.id)
      setBackupSyncState(event.type, stateAfter(event))
      return true
    }
    const show = (event: AutoBackupEvent) => {
      if (shown.has(event.id) || (event.status !== 'warning' && event.status !== 'failed')) return
      shown.add(event.id)
      const { t } = getI18n()
      if (event.status === 'warning') toast.warning(t('message.backup.cleanup_failed'))
      else {
        // It stays until somebody is there to read it, and the next one takes its place.
        const notice = { key: `backup:${event.type}`, timeout: 0 }
        toast.error({ ...notice, title: t('message.backup.failed'), description: reasonOf(event) })
      }
      ipcApi
        .request('backup.acknowledge_auto_sync_notification', { type: event.type, id: event.id })
        .catch((error: unknown) => logger.warn('Failed to acknowledge a notice', error))
    }

    const stop = ipcApi.on('backup.auto_sync_state_changed', (event) => {
      if (!apply(event)) return
      show(event)
      if (event.status === 'succeeded' && (event.type === 'webdav' || event.type === 's3')) {
        const { t } = getI18n()
        void notifyOfBackup('success', t('common.success'), t('message.backup.success'))
      }
    })
    ipcApi.request('backup.get_auto_sync_state').then(
      ({ events, pendingNotifications }) => {
        events.forEach(apply)
        for (const event of pendingNotifications) {
          apply(event)
          show(event)
        }
      },
      (error: unknown) => logger.error('Failed to get the state of automatic backups', error),
    )
    return stop
  }, [])
}

function stateAfter({ status, timestamp = Date.now(), ...event }: AutoBackupEvent) {
  switch (status) {
    case 'running':
      return { syncing: true, lastSyncError: null }
    case 'stopped':
      return { syncing: false }
    case 'warning': {
      const lastSyncError = getI18n().t('message.backup.cleanup_failed')
      return { syncing: false, lastSyncTime: timestamp, lastSyncError }
    }
    case 'failed':
      return { syncing: false, lastSyncTime: timestamp, lastSyncError: reasonOf(event) }
    case 'succeeded':
      return { syncing: false, lastSyncTime: timestamp, lastSyncError: null }
  }
}

const reasonOf = ({ errorMessage }: Pick<AutoBackupEvent, 'errorMessage'>): string =>
  errorMessage ? getLocalizedBackupErrorMessage(errorMessage) : getI18n().t('message.backup.failed')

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
