import type { MiniApp, MiniAppRegion } from '@shared/data/miniApp'
import { DataApiErrorFactory, isDataApiError, toDataApiError } from '@shared/data/api/errors'
import { fileUrlToPath } from '@shared/data/file'

import i18n from '@renderer/i18n'
import { safeToString } from '@renderer/services/errors'
import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'
import { tellFailure } from '@renderer/services/tellFailure'

const logger = loggerService.withContext('MiniApps')

/** Number of mini apps whose web views stay loaded in the background. */
export const DEFAULT_MAX_KEEP_ALIVE = 10

/** Drops apps from the beginning of the list until there are no more than `cap`; pinned ones stay in any case. */
export function evictWithPinExemption<App extends { appId: string }>(
  apps: readonly App[],
  cap: number,
  pinnedIds: ReadonlySet<string> | null,
): { keep: App[]; evicted: App[] } {
  const surplus = pinnedIds ? Math.max(apps.length - cap, 0) : 0
  const evicted = apps.filter(({ appId }) => !pinnedIds?.has(appId)).slice(0, surplus)
  return { keep: apps.filter((app) => !evicted.includes(app)), evicted }
}

/** Makes a mini app of a plain URL; it isn't stored. */
export const toTransientMiniApp = <Fields extends Pick<MiniApp, 'appId' | 'name' | 'url'>>(
  fields: Fields,
) => ({ ...fields, presetMiniAppId: null, status: 'enabled' as const, orderKey: '' })

const TAB_PREFIX = '/app/mini-app/'

export function miniAppIdFromTabUrl(url: string): string | null {
  if (!url.startsWith(TAB_PREFIX)) return null
  return url.slice(TAB_PREFIX.length).split('/', 1)[0] || null
}

/** Opens the URL of a mini app in the system's browser, or a local file in its own program. */
export function openExternalMiniAppUrl(url: string): void {
  const isFile = URL.parse(url)?.protocol === 'file:'
  const opening = isFile
    ? ipcApi.request('system.shell.open_path', fileUrlToPath(url))
    : ipcApi.request('system.shell.open_website', url)
  opening.catch((error: unknown) => tellFailure(error))
}

let region: Promise<MiniAppRegion> | undefined

/** Detects the user's region, once in the lifetime of the window. */
export function detectUserRegion(): Promise<MiniAppRegion> {
  region ??= ipcApi.request('system.get_ip_country').then(
    (country) => (country?.toUpperCase() === 'CN' ? 'CN' : 'Global'),
    (error: unknown) => {
      logger.error('Region detection failed, falling back to Global', error)
      return 'Global'
    },
  )
  return region
}

/** Returns the results of many updates, or throws one error that says how many have failed. */
export async function settleAndInvalidate<Value>(
  results: readonly PromiseSettledResult<Value>[],
  invalidate: (paths: string[]) => Promise<unknown>,
  label: string,
): Promise<Value[]> {
  const rejected = results.filter((result) => result.status === 'rejected')
  if (!rejected.length) {
    return results.filter((result) => result.status === 'fulfilled').map(({ value }) => value)
  }
  const failures = rejected.map(({ reason }: { reason: unknown }) => {
    const error = toDataApiError(reason)
    const isKnown = isDataApiError(reason)
    return isKnown
      ? { code: error.code, message: error.message }
      : { code: 'UNKNOWN', message: safeToString(reason) }
  })
  const counts = { failed: rejected.length, total: results.length }
  const summary = `${label}: ${counts.failed} of ${counts.total} updates failed`
  logger.error(summary, { failures })
  await invalidate(['/mini-apps'])
  throw DataApiErrorFactory.invalidOperation(summary, i18n.t('miniApp.update_partial_failure', counts))
}
