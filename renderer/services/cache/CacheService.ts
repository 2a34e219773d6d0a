import {
  type CacheEntry,
  type CacheSyncMessage,
  isExpired,
  type MemoryCacheSchema,
  type RendererPersistCacheSchema,
  type SharedCacheKey,
  type SharedCacheSchema,
  toCacheEntry,
} from '@shared/data/cache'
import type { Unsubscribe } from '@shared/ipc/bridge'

import { KeyedListeners } from '../KeyedListeners'
import { loggerService } from '../LoggerService'
import { isDeepEqual, shareStructure } from '../shareStructure'
import { type CacheStats, statsOf } from './cacheStats'
import { CacheTier } from './CacheTier'
import { loadPersistCache, savePersistCache } from './persistStorage'

const logger = loggerService.withContext('CacheService')

const SAVE_DELAY_MS = 300

export type MemoryCacheKey = keyof MemoryCacheSchema
export type PersistCacheKey = keyof RendererPersistCacheSchema
export type Update<Value> = Value | ((current: Value) => Value)

/**
 * Values that may be lost, in three tiers: for this window until it closes (`get`), the same in the main process
 * and all windows (`getShared`), and kept over restarts (`getPersist`). A key names one thing in one tier.
 * Components use the hooks of `useCache`.
 */
export class CacheService {
  private readonly memory = new CacheTier('memory')
  private readonly shared = new CacheTier('shared')
  private persist = loadPersistCache()
  private readonly subscribers = new KeyedListeners()
  private readonly activeHookCounts = new Map<string, number>()
  private readonly unsavedKeys = new Set<PersistCacheKey>()
  private persistSaveTimer: number | undefined
  private isReady = false
  private readonly readyCallbacks = new Set<() => void>()
  /** What changed while the shared tier was on its way is newer than what will arrive. */
  private readonly changedWhilePulling = new Set<string>()

  constructor() {
    // A change of the last moment must not wait for its timer.
    window.addEventListener('pagehide', this.flushPersist)
    if (window.api?.cache) window.api.cache.onSync(this.handleSync)
    else logger.warn('Cache sync API not available')
    void this.pullShared()
  }

  // ---- this window alone --------------------------------------------------------------------------------

  get<Key extends MemoryCacheKey>(key: Key): MemoryCacheSchema[Key] | undefined {
    return this.getCasual(key)
  }

  /** `ttl` in milliseconds; without one the value stays. */
  set<Key extends MemoryCacheKey>(key: Key, value: MemoryCacheSchema[Key], ttl?: number): void {
    this.setCasual(key, value, ttl)
  }

  has = (key: MemoryCacheKey): boolean => this.memory.get(key) !== undefined
  hasTTL = (key: MemoryCacheKey): boolean => this.memory.get(key)?.expireAt !== undefined
  /** False when a component still uses the key. */
  delete = (key: MemoryCacheKey): boolean => this.deleteCasual(key)

  // Keys that features make up at run time; their values may be anything, a promise too.

  getCasual<Value>(key: string): Value | undefined {
    return this.memory.get(key)?.value as Value | undefined
  }

  setCasual(key: string, value: unknown, ttl?: number): void {
    if (this.memory.set(key, toCacheEntry(value, ttl)) === 'value') this.subscribers.tell(key)
  }

  deleteCasual(key: string): boolean {
    if (this.isInUse(key, 'useCache')) return false
    if (this.memory.delete(key)) this.subscribers.tell(key)
    return true
  }

  // ---- the same everywhere ------------------------------------------------------------------------------

  /** The identical value until it changes. */
  getShared<Key extends SharedCacheKey>(key: Key): SharedCacheSchema[Key] | undefined {
    return this.shared.get(key)?.value as SharedCacheSchema[Key] | undefined
  }

  getSharedSnapshot = <Key extends SharedCacheKey>(key: Key) => this.getShared(key)

  setShared<Key extends SharedCacheKey>(key: Key, value: SharedCacheSchema[Key], ttl?: number): void {
    const entry = toCacheEntry(value, ttl)
    const change = this.shared.set(key, entry)
    if (!change) return
    if (change === 'value') this.subscribers.tell(key)
    this.tellOthers({ type: 'shared', key, ...entry })
  }

  hasShared = (key: SharedCacheKey): boolean => this.shared.get(key) !== undefined
  hasSharedTTL = (key: SharedCacheKey): boolean => this.shared.get(key)?.expireAt !== undefined

  /** False when a component of this window still uses the key. */
  deleteShared(key: SharedCacheKey): boolean {
    if (this.isInUse(key, 'useSharedCache')) return false
    if (this.shared.delete(key)) {
      this.subscribers.tell(key)
      this.tellOthers({ type: 'shared', key })
    }
    return true
  }

  /** Before, an absent value may only be one that has not arrived yet. */
  isSharedCacheReady = (): boolean => this.isReady

  onSharedCacheReady(callback: () => void): Unsubscribe {
    if (this.isReady) callback()
    else this.readyCallbacks.add(callback)
    return () => void this.readyCallbacks.delete(callback)
  }

  // ---- kept over restarts -------------------------------------------------------------------------------

  getPersist<Key extends PersistCacheKey>(key: Key): RendererPersistCacheSchema[Key] {
    return this.persist[key]
  }

  setPersist<Key extends PersistCacheKey>(key: Key, update: Update<RendererPersistCacheSchema[Key]>): void {
    const value = typeof update === 'function' ? update(this.persist[key]) : update
    if (isDeepEqual(this.persist[key], value)) return
    this.persist = { ...this.persist, [key]: value }
    this.subscribers.tell(key)
    this.tellOthers({ type: 'persist', key, value })
    this.unsavedKeys.add(key)
    this.persistSaveTimer ??= window.setTimeout(this.flushPersist, SAVE_DELAY_MS)
  }

  // ---- every tier ---------------------------------------------------------------------------------------

  subscribe(key: string, callback: () => void): Unsubscribe {
    return this.subscribers.add(key, callback)
  }

  /** Keeps the key from being deleted until `unregisterHook`. */
  registerHook(key: string): void {
    this.activeHookCounts.set(key, (this.activeHookCounts.get(key) ?? 0) + 1)
  }

  unregisterHook(key: string): void {
    const count = (this.activeHookCounts.get(key) ?? 0) - 1
    if (count > 0) this.activeHookCounts.set(key, count)
    else this.activeHookCounts.delete(key)
  }

  /** For people who look for a leak. */
  getStats(includeDetails = false): CacheStats {
    const persist = Object.entries(this.persist).map(([key, value]): [string, CacheEntry] => [key, { value }])
    const tiers = { memory: this.memory.all(), shared: this.shared.all(), persist }
    return statsOf(tiers, this.activeHookCounts, includeDetails)
  }

  cleanup(): void {
    this.flushPersist()
    this.memory.clear()
    this.shared.clear()
    this.activeHookCounts.clear()
    this.subscribers.clear()
    logger.debug('CacheService cleanup completed')
  }

  // ---- the working parts --------------------------------------------------------------------------------

  private isInUse(key: string, hook: string): boolean {
    if (!this.activeHookCounts.has(key)) return false
    logger.error(`Cannot delete key "${key}" as it's being used by ${hook} hook`)
    return true
  }

  private flushPersist = (): void => {
    if (this.persistSaveTimer === undefined) return
    clearTimeout(this.persistSaveTimer)
    this.persistSaveTimer = undefined
    savePersistCache(Object.fromEntries([...this.unsavedKeys].map((key) => [key, this.persist[key]])))
    this.unsavedKeys.clear()
  }

  private tellOthers(message: CacheSyncMessage): void {
    if (!this.isReady) this.changedWhilePulling.add(message.key)
    window.api?.cache?.broadcastSync(message)
  }

  private handleSync = (message: CacheSyncMessage): void => {
    const { key } = message
    if (!this.isReady) this.changedWhilePulling.add(key)
    if (message.type === 'persist') {
      this.persist = { ...this.persist, [key]: message.value }
      this.subscribers.tell(key)
    } else if (message.type === 'shared') {
      this.applyShared(key, message.value === undefined ? undefined : message)
    }
  }

  /** A value that is partly the same keeps the identity of that part. */
  private applyShared(key: string, entry: { value?: unknown; expireAt?: number } | undefined): boolean {
    const isChanged = entry
      ? this.shared.set(key, {
          value: shareStructure(this.shared.get(key)?.value, entry.value),
          expireAt: entry.expireAt,
        }) === 'value'
      : this.shared.delete(key)
    if (isChanged) this.subscribers.tell(key)
    return isChanged
  }

  private async pullShared(): Promise<void> {
    try {
      if (!window.api?.cache) return
      const received = Object.entries(await window.api.cache.getAllShared())
      const valid = received.filter(([key, entry]) => !this.changedWhilePulling.has(key) && !isExpired(entry))
      const changed = valid.filter(([key, entry]) => this.applyShared(key, entry)).length
      logger.debug(`Synced ${changed} changed shared cache entries from Main (total: ${received.length})`)
    } catch (error) {
      logger.error('Failed to sync shared cache from Main:', error)
    } finally {
      this.isReady = true
      this.changedWhilePulling.clear()
      for (const callback of this.readyCallbacks) callback()
      this.readyCallbacks.clear()
    }
  }
}

export const cacheService = new CacheService()
