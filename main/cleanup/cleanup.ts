import { lstat, readdir } from 'node:fs/promises'
import path from 'node:path'

import { app } from '@runtime'

import type { CleanupGroup, CleanupGroupResult, cleanupRoutes, SizeSnapshot } from '@shared/ipc/cleanup'
import type { HandlersOf } from '@shared/ipc/define'

import { application } from '../core/application'
import { isNodeError } from '../core/fs'
import { loggerService } from '../core/logger'
import { isLegacyOffered, legacyData } from './legacy/legacyData'
import { SWEEPS } from './orphans'
import {
  captureStep,
  type CleanupWork,
  type CleanupMeasurement,
  type CleanupStep,
  type CleanupTarget,
  measurePaths,
  mergeMeasurements,
  removeCleanupTarget,
  resultFromSteps,
  toSizeSnapshot,
  UNMEASURED,
} from './targets'

const logger = loggerService.withContext('CacheCleanup')

/** Measuring and clearing never leave a request without an answer. */
export const cleanupHandlers: HandlersOf<typeof cleanupRoutes> = {
  'app.cache_cleanup.offers_legacy': async () => isLegacyOffered(),
  'app.cache_cleanup.inspect': async ({ groups }) => ({
    results: await Promise.all(groups.map(async (group) => ({ group, size: await inspectGroup(group) }))),
  }),
  'app.cache_cleanup.run': async ({ groups }) => ({ results: await Promise.all(groups.map(runGroup)) }),
}

async function inspectGroup(group: CleanupGroup): Promise<SizeSnapshot> {
  try {
    const accuracy = group === 'orphaned_data' ? 'exact' : 'estimated'
    return toSizeSnapshot(await GROUPS[group].inspect(), accuracy)
  } catch (error) {
    logger.error('Unexpected cache cleanup inspection failure', { group }, error)
    return UNMEASURED
  }
}

async function runGroup(group: CleanupGroup): Promise<CleanupGroupResult> {
  try {
    return resultFromSteps(group, await GROUPS[group].run())
  } catch (error) {
    logger.error('Unexpected cache cleanup group failure', { group }, error)
    return { group, status: 'failed' }
  }
}

// ---- caches and sites -------------------------------------------------------------------------------------------

const browserPath = (...segments: string[]): string =>
  path.join(application.getPath('app.browser'), ...segments)

/** Below the profile of a browser: what it can fetch and compile again. */
const NORMAL_CACHE_RELATIVE_PATHS = [
  'Default/Cache',
  'Default/Code Cache',
  'Default/GPUCache',
  'Default/DawnGraphiteCache',
  'Default/DawnWebGPUCache',
  'Default/Service Worker/CacheStorage',
  'GrShaderCache',
  'GraphiteDawnCache',
  'ShaderCache',
]
const COOKIE_RELATIVE_PATHS = ['Default/Cookies', 'Default/Network/Cookies']

const normalCache: CleanupWork = {
  inspect: () =>
    measurePaths([
      ...NORMAL_CACHE_RELATIVE_PATHS.map((place) => ({ item: 'default_session', path: browserPath(place) })),
      { item: 'trace', path: application.getPath('feature.trace') },
    ]),
  run: () =>
    Promise.all([
      captureStep('default_session', () => app.clearBrowserData('cache')),
      captureStep('trace', () => application.get('TraceStorageService').cleanLocalData()),
    ]),
}

/** Other people's pages have browsers of their own, each with a folder. Ours keep more than cookies, and need it. */
const siteData: CleanupWork = {
  async inspect() {
    const cookies = COOKIE_RELATIVE_PATHS.map((place) => ({
      item: 'default_session_cookies',
      path: browserPath(place),
    }))
    return measurePaths([...cookies, ...(await listPartitions())])
  },
  async run() {
    const partitions = await listPartitions()
    return Promise.all([
      captureStep('default_session_cookies', () => app.clearBrowserData('cookies')),
      ...partitions.map(async (partition) =>
        (await isInUse(partition.path)) ? 'skipped' : removeCleanupTarget(partition),
      ),
    ])
  },
}

async function listPartitions(): Promise<CleanupTarget[]> {
  const folder = browserPath('Partitions')
  try {
    const names = await readdir(folder)
    return names.map((name) => ({
      item: 'webview_site_data',
      path: path.join(folder, name),
      kind: 'directory',
    }))
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return []
    throw error
  }
}

/** A running browser has a link there that leads nowhere; on Windows it holds its files itself. */
async function isInUse(profile: string): Promise<boolean> {
  try {
    await lstat(path.join(profile, 'SingletonLock'))
    return true
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return false
    throw error
  }
}

// ---- what nobody owns -------------------------------------------------------------------------------------------

const orphanedData: CleanupWork = {
  async inspect() {
    const sweeps = Object.entries(SWEEPS).map(async ([item, { inspect }]): Promise<CleanupMeasurement> => {
      try {
        return await inspect()
      } catch (error) {
        logger.warn('Failed to inspect orphaned data', { item }, error)
        return { bytes: 0, issues: [{ item, reason: 'inspection_failed' }] }
      }
    })
    return mergeMeasurements(await Promise.all(sweeps))
  },
  async run() {
    const sweeps = Object.entries(SWEEPS).map(async ([item, { run }]): Promise<CleanupStep[]> => {
      try {
        return await run()
      } catch (error) {
        logger.error('Failed to clear orphaned data', { item }, error)
        return ['failed']
      }
    })
    return (await Promise.all(sweeps)).flat()
  },
}

const GROUPS: Record<CleanupGroup, CleanupWork> = {
  normal_cache: normalCache,
  site_data: siteData,
  orphaned_data: orphanedData,
  legacy_v1: legacyData,
}
