import type { Page, Rectangle, RequestHandler } from '@runtime'
import {
  isExpired,
  type CacheEntry,
  type CacheSyncMessage,
  type SharedCacheKey,
  type SharedCacheSchema,
  toCacheEntry,
} from '@shared/data/cache'
import { IpcChannel } from '@shared/ipc/IpcChannel'
import { readFileSync } from 'node:fs'
import { isDeepStrictEqual } from 'node:util'

import { application } from '../core/application'
import { atomicWriteFileSync } from '../core/atomicFiles/atomicWrite'
import { isNodeError } from '../core/fs'
import { validateSender } from '../core/ipc/sender'
import { BaseService, Injectable, Phase, ServicePhase } from '../core/lifecycle'
import { loggerService } from '../core/logger'
import { CacheNotifier } from './CacheNotifier'

const logger = loggerService.withContext('CacheService')

const GC_INTERVAL_MS = 60_000
const SAVE_DELAY_MS = 300

/** How a window stood when it was last closed. */
export interface SavedBounds extends Rectangle {
  isMaximized: boolean
  /** The display it was on, to find the same one again. */
  displayBounds: Rectangle
}

/** The few values of the main process that outlive it. Others that are found in the file are dropped. */
const DefaultMainPersistCache = {
  'internal.persist_probe': 0 as number,
  /** Names this installation to the update feed. */
  'app.client_id': '',
  /** Questions of agents that stand in stored messages and wait for the person. */
  'agents.open_approvals': [] as { approvalId: string; sessionId: string; messageId: string }[],
  /** What the person has said to agents that were stopped before they heard it. */
  'agents.unheard_messages': [] as { sessionId: string; messageId: string }[],
  /** What agents may do in single sessions, as after an accepted plan. */
  'agents.own_modes': [] as {
    sessionId: string
    agentId: string | undefined
    mode: string
    setting: string | undefined
  }[],
  /** Somebody waits for a backup. */
  'backup.is_awaited': false,
  /** See `ui.tabs.has_failed` of the shared tier. */
  'window.has_failed': false,
  /** By window type. */
  'window.bounds': {} as Record<string, SavedBounds>,
}
type PersistCache = typeof DefaultMainPersistCache

/**
 * Values that may be lost: for this process alone (`get`), mirrored to all windows (`getShared`), or kept in a
 * small file (`getPersist`).
 */
@Injectable('CacheService')
@ServicePhase(Phase.BeforeReady)
export class CacheService extends BaseService {
  private readonly cache = new Map<string, CacheEntry>()
  private readonly sharedCache = new Map<string, CacheEntry>()
  private persistCache: PersistCache = { ...DefaultMainPersistCache }
  private readonly notifier = new CacheNotifier()
  /** The windows that mirror the shared tier. Each asks for all of it when it starts. */
  private readonly mirrors = new Set<Page>()
  private saveTimer: NodeJS.Timeout | undefined

  // ---- this process alone -------------------------------------------------------------------------------

  get<T>(key: string): T | undefined {
    return live(this.cache.get(key)) as T | undefined
  }

  /** `ttl` in milliseconds; without one the value stays until the program ends. */
  set(key: string, value: unknown, ttl?: number): void {
    this.cache.set(key, toCacheEntry(value, ttl))
  }

  has(key: string): boolean {
    const entry = this.cache.get(key)
    return entry !== undefined && !isExpired(entry)
  }

  delete(key: string): void {
    this.cache.delete(key)
  }

  // ---- mirrored to all windows --------------------------------------------------------------------------

  getShared<Key extends SharedCacheKey>(key: Key): SharedCacheSchema[Key] | undefined {
    return live(this.sharedCache.get(key)) as SharedCacheSchema[Key] | undefined
  }

  /** An equal value only moves the expiry, and nobody is told when that stays too. */
  setShared<Key extends SharedCacheKey>(key: Key, value: SharedCacheSchema[Key], ttl?: number): void {
    const oldEntry = this.sharedCache.get(key)
    const oldValue = live(oldEntry)
    const entry = toCacheEntry(value, ttl)
    this.sharedCache.set(key, entry)
    const isEqual = isDeepStrictEqual(oldValue, value)
    if (isEqual && (oldValue === undefined || oldEntry?.expireAt === entry.expireAt)) return
    this.broadcastSync({ type: 'shared', key, ...entry })
    if (!isEqual) this.notifier.notify(key, value, oldValue)
  }

  deleteShared(key: SharedCacheKey): true {
    const oldValue = live(this.sharedCache.get(key))
    this.sharedCache.delete(key)
    if (oldValue !== undefined) {
      this.broadcastSync({ type: 'shared', key })
      this.notifier.notify(key, undefined, oldValue)
    }
    return true
  }

  /** `key` may be a template such as "jobs.state.${jobId}"; the callback then hears of every such key. */
  subscribeShared<Key extends SharedCacheKey>(
    key: Key,
    callback: (
      newValue: SharedCacheSchema[Key] | undefined,
      oldValue: SharedCacheSchema[Key] | undefined,
      key: string,
    ) => void,
  ): () => void {
    return this.notifier.subscribe(key, callback as Parameters<CacheNotifier['subscribe']>[1])
  }

  // ---- kept in a file -----------------------------------------------------------------------------------

  getPersist<Key extends keyof PersistCache>(key: Key): PersistCache[Key] {
    return this.persistCache[key]
  }

  setPersist<Key extends keyof PersistCache>(key: Key, value: PersistCache[Key]): void {
    if (isDeepStrictEqual(this.persistCache[key], value)) return
    this.persistCache[key] = value
    this.schedulePersistSave()
  }

  /** For whoever is about to end the program without stopping its services. */
  flushPersist(): void {
    if (this.cancelPersistSave()) this.savePersistSync()
  }

  /** Brings the file up to date before a backup copies it; fails when that fails. */
  flushPersistForBackup(): void {
    const wasPending = this.cancelPersistSave()
    try {
      this.savePersistSync({ throwOnError: true })
    } catch (error) {
      if (wasPending) this.schedulePersistSave()
      throw error
    }
  }

  // ---- life ---------------------------------------------------------------------------------------------

  protected override onInit(): void {
    this.loadPersist()
    this.registerInterval(() => this.collectGarbage(), GC_INTERVAL_MS)
    this.registerIpcHandlers()
  }

  protected override onStop(): void {
    this.flushPersist()
    this.mirrors.clear()
    this.notifier.clear()
  }

  // ---- the working parts --------------------------------------------------------------------------------

  private registerIpcHandlers(): void {
    this.ipcOn(IpcChannel.Cache_Sync, ({ sender }, message: CacheSyncMessage) => {
      this.mirrorTo(sender)
      const oldValue = message.type === 'shared' ? this.applyFromWindow(message) : undefined
      this.broadcastSync(message, sender)
      if (message.type === 'shared' && !isDeepStrictEqual(oldValue, message.value)) {
        this.notifier.notify(message.key, message.value, oldValue)
      }
    })
    const getAllShared: RequestHandler = (event) => {
      if (!validateSender(event)) {
        const message = `Rejected cache request from untrusted sender: ${IpcChannel.Cache_GetAllShared}`
        logger.warn(message, { senderType: event.sender.kind, senderUrl: event.senderFrame?.url })
        throw new Error(message)
      }
      this.mirrorTo(event.sender)
      return this.getAllShared()
    }
    this.ipcHandle(IpcChannel.Cache_GetAllShared, getAllShared, { checkSender: false })
    logger.debug('Cache sync IPC handlers registered')
  }

  private applyFromWindow({ key, value, expireAt }: CacheSyncMessage & { type: 'shared' }): unknown {
    const oldValue = live(this.sharedCache.get(key))
    if (value === undefined) this.sharedCache.delete(key)
    else this.sharedCache.set(key, { value, expireAt })
    return oldValue
  }

  private mirrorTo(page: Page): void {
    if (this.mirrors.has(page)) return
    this.mirrors.add(page)
    page.once('destroyed', () => this.mirrors.delete(page))
  }

  private broadcastSync(message: CacheSyncMessage, except?: Page): void {
    for (const page of this.mirrors) {
      if (page !== except) page.send(IpcChannel.Cache_Sync, message)
    }
  }

  private getAllShared(): Record<string, CacheEntry> {
    return Object.fromEntries([...this.sharedCache].filter(([, entry]) => !isExpired(entry)))
  }

  /** Windows drop expired entries by themselves, so nobody is told. */
  private collectGarbage(): void {
    const now = Date.now()
    let removed = 0
    for (const tier of [this.cache, this.sharedCache]) {
      for (const [key, entry] of tier) if (isExpired(entry, now) && tier.delete(key)) removed += 1
    }
    if (removed) logger.debug(`Garbage collection removed ${removed} expired items`)
  }

  private get persistFile(): string {
    return application.getPath('app.userdata.data', 'cache.json')
  }

  private loadPersist(): void {
    this.persistCache = { ...DefaultMainPersistCache }
    try {
      const stored: unknown = JSON.parse(readFileSync(this.persistFile, 'utf8'))
      if (typeof stored !== 'object' || stored === null || Array.isArray(stored)) return
      const known = Object.entries(stored).filter(
        ([key, value]) => Object.hasOwn(DefaultMainPersistCache, key) && value !== null,
      )
      Object.assign(this.persistCache, Object.fromEntries(known))
    } catch (error) {
      if (isNodeError(error, 'ENOENT')) return
      logger.warn(`Failed to load persist cache from ${this.persistFile}, using defaults`, error)
    }
  }

  private savePersistSync({ throwOnError = false } = {}): void {
    try {
      // The thread need not wait for the disk: these values may be lost.
      atomicWriteFileSync(this.persistFile, JSON.stringify(this.persistCache, null, 2), { flush: false })
    } catch (error) {
      logger.error(`Failed to save persist cache to ${this.persistFile}`, error)
      if (throwOnError) throw error
    }
  }

  private schedulePersistSave(): void {
    this.cancelPersistSave()
    this.saveTimer = setTimeout(() => {
      this.saveTimer = undefined
      this.savePersistSync()
    }, SAVE_DELAY_MS)
  }

  private cancelPersistSave(): boolean {
    const wasPending = this.saveTimer !== undefined
    clearTimeout(this.saveTimer)
    this.saveTimer = undefined
    return wasPending
  }
}

const live = (entry: CacheEntry | undefined): unknown =>
  entry && !isExpired(entry) ? entry.value : undefined
