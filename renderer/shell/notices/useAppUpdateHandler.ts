import type { ReleaseInfo } from '@shared/ipc/appUpdater'
import { useTranslation } from 'react-i18next'

import { popup, toast } from '@renderer/components/kit'
import { useAppUpdateState } from '@renderer/hooks/useAppUpdateState'
import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { formatErrorMessage } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('AppUpdateHandler')

/** Follows the updater. Who has asked for an update in this window hears how it goes. */
export function useAppUpdateHandler(): void {
  const { t } = useTranslation()
  const { appUpdateState, updateAppUpdateState: update } = useAppUpdateState()
  const { manualCheck } = appUpdateState

  useIpcOn('app.updater.not_available', () => {
    update({ checking: false, downloading: false, manualCheck: false })
    if (manualCheck) toast.success(t('settings.about.updateNotAvailable'))
  })
  useIpcOn('app.updater.available', (info) =>
    update({ checking: false, downloading: true, downloadProgress: 0, info, available: true }),
  )
  useIpcOn('app.updater.download_progress', ({ percent }) =>
    update({ downloading: percent < 100, downloadProgress: percent }),
  )
  useIpcOn('app.updater.downloaded', (info) => {
    update({ checking: false, downloading: false, info, downloaded: true })
    if (manualCheck) void showUpdate(info)
  })
  useIpcOn('app.updater.error', (failure) => {
    update({ checking: false, downloading: false, downloadProgress: 0, manualCheck: false })
    if (!manualCheck) return
    const title = t('settings.about.updateError')
    const isDiskFull = failure.kind === 'disk_full'
    const reason = isDiskFull ? t('error.backup.disk_full') : formatErrorMessage(failure)
    void popup.info({ title, content: reason || title, icon: null })
  })
}

/** Tells of a new version, wherever people are. One window does it for all. */
export function useAppUpdateNotice(): void {
  const { t } = useTranslation()
  useIpcOn('app.updater.available', (info) => {
    ipcApi
      .request('notification.send', {
        id: crypto.randomUUID(),
        type: 'info',
        title: t('update.title'),
        message: t('button.update_available', { version: info.version }),
        timestamp: Date.now(),
        source: 'update',
        path: '/settings/about',
      })
      .catch((error: unknown) => logger.warn('Failed to tell of the update', error))
  })
}

async function showUpdate(releaseInfo: ReleaseInfo): Promise<void> {
  try {
    const { default: UpdateDialogPopup } = await import('@renderer/components/update/UpdateDialogPopup')
    await UpdateDialogPopup.show({ releaseInfo })
  } catch (error) {
    logger.error('Failed to load UpdateDialogPopup chunk:', error)
  }
}
