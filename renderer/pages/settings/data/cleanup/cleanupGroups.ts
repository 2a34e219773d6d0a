import type { CleanupGroup, SizeSnapshot } from '@shared/ipc/cleanup'
import { getI18n } from 'react-i18next'

import { toast } from '@renderer/components/kit'
import { formatFileSize } from '@renderer/i18n/formats'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'

const logger = loggerService.withContext('CacheCleanup')

const ALWAYS_OFFERED: CleanupGroup[] = ['normal_cache', 'orphaned_data', 'site_data']

/** What the previous generation has left comes with them once nobody needs it any more. */
export async function getOfferedGroups(): Promise<CleanupGroup[]> {
  try {
    const offersLegacy = await ipcApi.request('app.cache_cleanup.offers_legacy')
    return offersLegacy ? [...ALWAYS_OFFERED, 'legacy_v1'] : ALWAYS_OFFERED
  } catch (error) {
    logger.warn('Failed to ask for the data of the previous version', error)
    return ALWAYS_OFFERED
  }
}

const UNAVAILABLE: SizeSnapshot = { bytes: null, accuracy: 'unavailable', completeness: 'partial' }

/** Fails only when the signal has aborted. */
export async function inspectCleanupGroup(group: CleanupGroup, signal: AbortSignal): Promise<SizeSnapshot> {
  signal.throwIfAborted()
  try {
    const { results } = await ipcApi.request('app.cache_cleanup.inspect', { groups: [group] })
    const [inspection] = results
    if (!inspection) throw new Error(`Missing cache cleanup inspection for ${group}`)
    return inspection.size
  } catch (error) {
    logger.warn('Failed to inspect cache cleanup group', { group }, error)
    return UNAVAILABLE
  } finally {
    signal.throwIfAborted()
  }
}

/** Tells by itself how it went; true when nothing is left. */
export async function runCleanup(groups: CleanupGroup[]): Promise<boolean> {
  const { t } = getI18n()
  try {
    const { results } = await ipcApi.request('app.cache_cleanup.run', { groups })
    const isComplete = results.every(({ status }) => status === 'cleared' || status === 'not_found')
    if (isComplete) toast.success(t('settings.data.clear_cache.success'))
    else toast.warning(t('settings.data.clear_cache.partial_success'))
    return isComplete
  } catch (error) {
    tellFailure(error, 'settings.data.clear_cache.error', 'Cache cleanup failed')
    return false
  }
}

/** As exactly as it is known. */
export function describeSize({ bytes, accuracy, completeness }: SizeSnapshot): string {
  const { t } = getI18n()
  if (bytes === null) return t('settings.data.clear_cache.unavailable')
  const size = formatFileSize(bytes)
  if (completeness === 'partial') return t('settings.data.clear_cache.total_partial', { size })
  return accuracy === 'estimated' ? t('settings.data.clear_cache.approximately', { size }) : size
}

/** Of what could be measured. */
export function addSizes(sizes: SizeSnapshot[]): SizeSnapshot {
  return {
    bytes: sizes.reduce((sum, { bytes }) => sum + (bytes ?? 0), 0),
    accuracy: sizes.some(({ accuracy }) => accuracy === 'estimated') ? 'estimated' : 'exact',
    completeness: sizes.some(({ completeness }) => completeness === 'partial') ? 'partial' : 'complete',
  }
}
