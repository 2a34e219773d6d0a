import type { CleanupGroup, SizeSnapshot } from '@shared/ipc/cleanup'
import { useEffect, useState } from 'react'
import { useTranslation } from 'react-i18next'

import { Button } from '@renderer/components/kit'
import { SettingRow } from '@renderer/components/settings'
import { labelled } from '@renderer/i18n/formats'

import { describeSize, getOfferedGroups, inspectCleanupGroup, runCleanup } from './cleanupGroups'
import { ClearCachePopup } from './ClearCachePopup'

/** How much the caches take, and the way to clear them and more. */
export function CleanupRow() {
  const { t } = useTranslation()
  const [cacheSize, setCacheSize] = useState<SizeSnapshot>()
  const [runs, setRuns] = useState(0)
  const [isCleaning, setIsCleaning] = useState(false)

  useEffect(() => {
    const leaving = new AbortController()
    inspectCleanupGroup('normal_cache', leaving.signal).then(setCacheSize, () => {}) // It was left meanwhile.
    return () => leaving.abort()
  }, [runs])

  const clear = async (groups: CleanupGroup[]) => {
    setIsCleaning(true)
    const isComplete = await runCleanup(groups)
    setIsCleaning(false)
    setRuns((count) => count + 1)
    return isComplete
  }
  const choose = async () => ClearCachePopup.show({ groups: await getOfferedGroups(), onClear: clear })
  return (
    <SettingRow
      label={t('settings.data.clear_cache.title')}
      help={
        cacheSize && labelled(t('settings.data.clear_cache.groups.normal_cache'), describeSize(cacheSize))
      }
    >
      <Button variant="outline" size="sm" disabled={isCleaning} onClick={() => void choose()}>
        {t('settings.data.clear_cache.title')}
      </Button>
    </SettingRow>
  )
}
