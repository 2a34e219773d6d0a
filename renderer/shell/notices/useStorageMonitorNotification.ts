import type { StorageHealth } from '@shared/ipc/bridge'
import { useEffect, useEffectEvent, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('StorageMonitorNotification')

/** Warns as long as the disk with the user's data is almost full. */
export function useStorageMonitorNotification(): void {
  const { t } = useTranslation()
  const shownKey = useRef<string>(undefined)
  const apply = useEffectEvent(({ level }: StorageHealth) => {
    if (level === 'low' && !shownKey.current) {
      shownKey.current = `disk-warning-${Date.now()}`
      toast.warning({
        key: shownKey.current,
        title: t('settings.data.limit.appDataDiskQuota'),
        description: t('settings.data.limit.appDataDiskQuotaDescription'),
        timeout: 0,
      })
      logger.info('Low disk space, showing warning notification')
    } else if (level === 'ok' && shownKey.current) {
      toast.closeToast(shownKey.current)
      shownKey.current = undefined
      logger.info('Disk space recovered, dismissing warning notification')
    }
  })
  useEffect(() => {
    let isActive = true
    const take = (health: StorageHealth) => {
      if (isActive) apply(health)
    }
    const { storageMonitor } = window.api
    const stop = storageMonitor.onHealthChange(take)
    storageMonitor
      .getHealth()
      .then(take, (error: unknown) => logger.error('Failed to get initial storage health', error))
    return () => {
      isActive = false
      stop()
    }
  }, [])
}
