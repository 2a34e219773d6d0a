import { clearWebviewState, DEFAULT_MAX_KEEP_ALIVE, evictWithPinExemption } from '@renderer/hooks/miniApps'
import { cacheService } from '@renderer/services/cache/CacheService'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('MiniApps')

interface KeptMiniApp {
  appId: string
  url: string
}

const read = (): KeptMiniApp[] => cacheService.get('mini_app.keep_alive') ?? []

/**
 * Keeps the site of an app at work from now on. Beyond the limit those rest that nobody has looked at for longest;
 * pinned ones never do. They begin anew when their tab is shown.
 */
export function keepMiniAppAlive({ appId, url }: KeptMiniApp, pinnedIds: readonly string[]): void {
  const before = read()
  const opened = [...before.filter((app) => app.appId !== appId), { appId, url }]
  const { keep, evicted } = evictWithPinExemption(
    opened,
    DEFAULT_MAX_KEEP_ALIVE,
    new Set([...pinnedIds, appId]),
  )
  cacheService.set('mini_app.keep_alive', keep)
  cacheService.set('mini_app.current_id', appId)
  for (const app of evicted) evictMiniApp(app.appId)
}

/** Ends the sites of the apps that are meant. */
export function dropMiniApps(isMeant: (app: KeptMiniApp) => boolean): void {
  const before = read()
  const dropped = before.filter(isMeant)
  if (dropped.length === 0) return
  cacheService.set(
    'mini_app.keep_alive',
    before.filter((app) => !dropped.includes(app)),
  )
  for (const { appId } of dropped) evictMiniApp(appId)
}

function evictMiniApp(appId: string): void {
  try {
    clearWebviewState(appId)
  } catch (error) {
    logger.error('Error during miniapp eviction', error)
  }
}
