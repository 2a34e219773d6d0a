import { DefaultRendererPersistCache, type RendererPersistCacheSchema } from '@shared/data/cache'

import { loggerService } from '../LoggerService'

const logger = loggerService.withContext('CacheService')

export const STORAGE_PERSIST_KEY = 'zentri.cache.persist'

const BYTES_PER_MB = 1024 * 1024
const LARGE_SIZE = 2 * BYTES_PER_MB
const inMb = (size: number) => `${(size / BYTES_PER_MB).toFixed(2)} MB`

/** Stored keys that nobody knows any more are left out. */
export function loadPersistCache(): RendererPersistCacheSchema {
  const values = { ...DefaultRendererPersistCache }
  try {
    const text = localStorage.getItem(STORAGE_PERSIST_KEY)
    if (!text) return values
    const stored: unknown = JSON.parse(text)
    if (typeof stored !== 'object' || stored === null) throw new TypeError('The stored cache is no object')
    const known = Object.entries(stored).filter(([key]) => Object.hasOwn(values, key))
    return Object.assign(values, Object.fromEntries(known))
  } catch (error) {
    logger.error('Failed to load persist cache:', error)
    localStorage.removeItem(STORAGE_PERSIST_KEY)
    return { ...DefaultRendererPersistCache }
  }
}

/** The other values stay as they are stored: another window may have changed them a moment ago. */
export function savePersistCache(changes: Partial<RendererPersistCacheSchema>): void {
  try {
    const text = JSON.stringify({ ...loadPersistCache(), ...changes })
    if (text.length > LARGE_SIZE) {
      logger.warn(
        `Persist cache is too large (${inMb(text.length)}), this may cause performance issues, and may cause data ` +
          'loss, please check your persist cache and reduce the size',
      )
    }
    localStorage.setItem(STORAGE_PERSIST_KEY, text)
    logger.verbose(`Saved persist cache to localStorage, size: ${inMb(text.length)}`)
  } catch (error) {
    logger.error('Failed to save persist cache:', error)
  }
}
