import type { MessageEvent, Page, RequestHandler } from '@runtime'
import { DefaultBootConfig, type BootConfigKey } from '@shared/data/bootConfig'
import {
  BOOT_CONFIG_PREFIX,
  DefaultPreferences,
  DefaultScope,
  type PreferenceKey,
  type Preferences,
} from '@shared/data/preference'
import { IpcChannel } from '@shared/ipc/IpcChannel'
import { isDeepStrictEqual } from 'node:util'

import { application } from '../core/application'
import { bootConfigService } from '../core/bootConfig'
import { validateSender } from '../core/ipc/sender'
import { BaseService, DependsOn, Injectable, Phase, ServicePhase } from '../core/lifecycle'
import { loggerService } from '../core/logger'
import { isDev } from '../core/platform'
import { openPreference, readPreferences, writePreference, type StoredPreference } from './db/preferences'
import { onSecretsReturn } from './db/secretKeys'
import { isSealed } from './db/secrets'
import { PreferenceNotifier } from './PreferenceNotifier'

const logger = loggerService.withContext('PreferenceService')

type Change = { key: PreferenceKey; newValue: unknown; oldValue: unknown }

/**
 * The user's settings: every value in memory, every change in the database first, then told to the services
 * and windows that follow its key. Keys that begin with "BootConfig." lead to the boot configuration.
 */
@Injectable('PreferenceService')
@ServicePhase(Phase.BeforeReady)
@DependsOn(['DbService'])
export class PreferenceService extends BaseService {
  private values = new Map<string, unknown>(Object.entries(DefaultPreferences[DefaultScope]))
  /** Secrets that nobody has asked for yet. */
  private sealed = new Map<string, StoredPreference>()
  private readonly windows = new Map<Page, Set<PreferenceKey>>()
  private readonly notifier = new PreferenceNotifier()

  // ---- reading ----------------------------------------------------------------------------------------

  get<Key extends PreferenceKey>(key: Key): Preferences[Key] {
    const bootKey = toBootConfigKey(key)
    if (bootKey) return bootConfigService.get(bootKey) as Preferences[Key]
    if (!this.isReady) logger.warn(`Preference cache not initialized, returning default for ${key}`)
    return this.current(key) as Preferences[Key]
  }

  getMultipleRaw<Key extends PreferenceKey>(keys: readonly Key[]): Pick<Preferences, Key> {
    return Object.fromEntries(keys.map((key) => [key, this.get(key)])) as Pick<Preferences, Key>
  }

  /** `{ host: 'data.backup.webdav.host', … }` gives `{ host: "https://…", … }`. */
  getMultiple<Keys extends Record<string, PreferenceKey>>(
    keys: Keys,
  ): { [Name in keyof Keys]: Preferences[Keys[Name]] } {
    const entries = Object.entries(keys).map(([name, key]) => [name, this.get(key)])
    return Object.fromEntries(entries) as { [Name in keyof Keys]: Preferences[Keys[Name]] }
  }

  getAll(): Preferences {
    if (!this.isReady) logger.warn('Preference cache not initialized, returning defaults')
    const stored = [...this.values.keys()].map((key) => [key, this.current(key)])
    const boot = Object.entries(bootConfigService.getAll())
      .filter(([key]) => isPublic(key))
      .map(([key, value]) => [BOOT_CONFIG_PREFIX + key, value])
    return Object.fromEntries([...stored, ...boot]) as Preferences
  }

  // ---- writing ----------------------------------------------------------------------------------------

  /** An equal value is neither written nor announced. */
  async set<Key extends PreferenceKey>(key: Key, value: Preferences[Key]): Promise<void> {
    const bootKey = toBootConfigKey(key)
    if (bootKey) {
      const change = setBootConfig(key, bootKey, value)
      if (change) this.announce(change)
      return
    }
    try {
      if (!this.values.has(key)) throw new Error(`Preference ${key} not found in cache`)
      const oldValue = this.current(key)
      if (isDeepStrictEqual(oldValue, value)) return
      writePreference(application.get('DbService').getDb(), key, value)
      this.values.set(key, value)
      this.announce({ key, newValue: value, oldValue })
    } catch (error) {
      logger.error(`Failed to set preference ${key}:`, error)
      throw error
    }
  }

  /** All values or none are stored; settings of the boot configuration come first and stay. */
  async setMultiple(updates: Partial<Preferences>): Promise<void> {
    try {
      const entries = Object.entries(updates).map(([key, value]) => {
        return { key: key as PreferenceKey, value: value as unknown, bootKey: toBootConfigKey(key) }
      })
      const changes = entries.flatMap(({ key, value, bootKey }) =>
        bootKey ? (setBootConfig(key, bootKey, value) ?? []) : [],
      )
      const stored = entries.filter(({ bootKey }) => !bootKey)
      const changed = stored.flatMap<Change>(({ key, value }) => {
        if (value == null || !this.values.has(key)) {
          throw new Error(`Preference ${key} not found in cache or value is undefined or null`)
        }
        const oldValue = this.current(key)
        return isDeepStrictEqual(oldValue, value) ? [] : { key, newValue: value, oldValue }
      })
      if (changed.length) {
        application.get('DbService').withWriteTx((tx) => {
          for (const { key, newValue } of changed) writePreference(tx, key, newValue)
        })
        for (const { key, newValue } of changed) this.values.set(key, newValue)
      }
      for (const change of [...changes, ...changed]) this.announce(change)
      logger.debug(
        changed.length || entries.length > stored.length
          ? `Updated ${changes.length + changed.length}/${entries.length} preferences successfully (${stored.length - changed.length} unchanged)`
          : `All ${entries.length} preference values unchanged, skipping batch update`,
      )
    } catch (error) {
      logger.error('Failed to set multiple preferences:', error)
      throw error
    }
  }

  // ---- following --------------------------------------------------------------------------------------

  subscribeChange<Key extends PreferenceKey>(
    key: Key,
    callback: (newValue: Preferences[Key], oldValue: Preferences[Key]) => void,
  ): () => void {
    return this.notifier.subscribe(key, (_, newValue, oldValue) =>
      callback(newValue as Preferences[Key], oldValue as Preferences[Key]),
    )
  }

  subscribeMultipleChanges<Key extends PreferenceKey>(
    keys: readonly Key[],
    callback: (key: Key, newValue: Preferences[Key], oldValue: Preferences[Key]) => void,
  ): () => void {
    const disposers = keys.map((key) =>
      this.subscribeChange(key, (newValue, oldValue) => callback(key, newValue, oldValue)),
    )
    return () => disposers.forEach((dispose) => dispose())
  }

  /** From now on the window hears of every change of these keys, until it closes. */
  subscribeForWindow(page: Page, keys: readonly PreferenceKey[]): void {
    keys.forEach(toBootConfigKey)
    const followed = this.windows.get(page)
    if (followed) keys.forEach((key) => followed.add(key))
    else {
      this.windows.set(page, new Set(keys))
      page.once('destroyed', () => this.unsubscribeForWindow(page))
    }
  }

  unsubscribeForWindow(page: Page): void {
    this.windows.delete(page)
  }

  removeAllChangeListeners(): void {
    this.notifier.removeAllSubscriptions()
    logger.debug('Removed all main process preference listeners')
  }

  getChangeListenerCount = () => this.notifier.getTotalSubscriptionCount()
  getKeyListenerCount = (key: PreferenceKey) => this.notifier.getKeySubscriptionCount(key)
  getSubscribedKeys = () => this.notifier.getSubscribedKeys()
  getSubscriptionStats = () => this.notifier.getSubscriptionStats()
  /** The keys that each window follows, by the id of its page. */
  getSubscriptions = () => new Map([...this.windows].map(([page, keys]) => [page.id, new Set(keys)]))

  /** For people who look for a leak. */
  getStats(withDetails = false) {
    if (!isDev) {
      logger.warn('getStats() is resource-intensive and should be used in development environment only')
    }
    const windows = [...this.windows]
    const mainKeys = this.notifier.getSubscribedKeys()
    const windowKeys = new Set(windows.flatMap(([, keys]) => [...keys]))
    const summary = {
      collectedAt: Date.now(),
      totalKeys: this.values.size,
      mainProcessSubscribedKeys: mainKeys.length,
      mainProcessTotalSubscriptions: this.notifier.getTotalSubscriptionCount(),
      windowSubscribedKeys: windowKeys.size,
      windowTotalSubscriptions: windows.reduce((sum, [, keys]) => sum + keys.size, 0),
      activeWindowCount: windows.length,
    }
    if (!withDetails) return { summary }
    const details = [...new Set([...mainKeys, ...windowKeys])].map((key) => {
      const subscribedWindowIds = windows.filter(([, keys]) => keys.has(key)).map(([page]) => page.id)
      const mainProcessSubscriptions = this.notifier.getKeySubscriptionCount(key)
      return {
        key,
        mainProcessSubscriptions,
        windowSubscriptions: subscribedWindowIds.length,
        subscribedWindowIds,
      }
    })
    const total = (detail: (typeof details)[number]) =>
      detail.mainProcessSubscriptions + detail.windowSubscriptions
    return { summary, details: details.toSorted((a, b) => total(b) - total(a)) }
  }

  // ---- life -------------------------------------------------------------------------------------------

  protected override onInit(): void {
    try {
      const rows = readPreferences(application.get('DbService').getDb())
      for (const [key, stored] of rows) {
        // Rows of settings that no longer exist are left alone.
        if (!this.values.has(key)) continue
        if (stored !== null && isSealed(stored)) this.sealed.set(key, stored)
        else this.take(key, stored)
      }
      this.registerDisposable(onSecretsReturn(() => this.readSecretsAgain()))
      logger.info(`Preference cache initialized with ${rows.size} values`)
    } catch (error) {
      logger.error('Failed to initialize preference cache:', error)
      throw error
    }
  }

  protected override onReady(): void {
    this.handle(IpcChannel.Preference_Get, (_, key: PreferenceKey) => this.get(key))
    this.handle(IpcChannel.Preference_Set, (_, key: PreferenceKey, value: never) => this.set(key, value))
    this.handle(IpcChannel.Preference_GetMultipleRaw, (_, keys: PreferenceKey[]) => this.getMultipleRaw(keys))
    this.handle(IpcChannel.Preference_SetMultiple, (_, updates: Partial<Preferences>) =>
      this.setMultiple(updates),
    )
    this.handle(IpcChannel.Preference_GetAll, () => this.getAll())
    this.handle(IpcChannel.Preference_Subscribe, ({ sender }, keys: PreferenceKey[]) =>
      this.subscribeForWindow(sender, keys),
    )
  }

  protected override onStop(): void {
    this.removeAllChangeListeners()
    this.windows.clear()
    logger.debug('PreferenceService cleanup completed')
  }

  // ---- the working parts ------------------------------------------------------------------------------

  private current(key: string): unknown {
    const sealed = this.sealed.get(key)
    if (sealed !== undefined) {
      this.sealed.delete(key)
      this.take(key, sealed)
    }
    return this.values.get(key)
  }

  /** What can't be read any more has its default; of a lost secret that is empty. */
  private take(key: string, stored: StoredPreference | null): void {
    const value = openPreference(key, stored)
    if (value !== undefined) this.values.set(key, value)
  }

  /** Whoever still had the empty default would soon write it back. */
  private readSecretsAgain(): void {
    for (const [key, stored] of readPreferences(application.get('DbService').getDb())) {
      if (!this.values.has(key) || this.sealed.has(key) || stored === null || !isSealed(stored)) continue
      const oldValue = this.values.get(key)
      this.sealed.set(key, stored)
      const newValue = this.current(key)
      if (isDeepStrictEqual(oldValue, newValue)) continue
      this.announce({ key: key as PreferenceKey, newValue, oldValue })
    }
  }

  private announce({ key, newValue, oldValue }: Change): void {
    this.notifier.notify(key, newValue, oldValue)
    const followers = [...this.windows].filter(([, keys]) => keys.has(key))
    if (!followers.length) return
    for (const [page] of followers) {
      if (page.isDestroyed()) this.unsubscribeForWindow(page)
      else page.send(IpcChannel.Preference_Changed, key, newValue, DefaultScope)
    }
    logger.debug(`Preference ${key} changed, notified ${followers.length} renderer windows`)
  }

  private handle(channel: string, handler: RequestHandler): void {
    const checked: RequestHandler = (event, ...args) => {
      assertTrustedSender(event, channel)
      return handler(event, ...args)
    }
    this.ipcHandle(channel, checked, { checkSender: false })
  }
}

const isPublic = (key: string) => Object.hasOwn(DefaultBootConfig, key) && !key.startsWith('temp.')

/** The key in the boot configuration, or undefined for an ordinary preference. */
function toBootConfigKey(key: string): BootConfigKey | undefined {
  if (!key.startsWith(BOOT_CONFIG_PREFIX)) return undefined
  const bootKey = key.slice(BOOT_CONFIG_PREFIX.length)
  if (isPublic(bootKey)) return bootKey as BootConfigKey
  throw new Error(`Preference key "${key}" is not accessible via the unified preference API`)
}

/** Undefined when the value is the same; a value that the boot configuration refuses is an error. */
function setBootConfig(key: PreferenceKey, bootKey: BootConfigKey, newValue: unknown): Change | undefined {
  const oldValue = bootConfigService.get(bootKey)
  if (isDeepStrictEqual(oldValue, newValue)) return undefined
  bootConfigService.set(bootKey, newValue as never)
  return { key, newValue, oldValue }
}

function assertTrustedSender(event: MessageEvent, channel: string): void {
  if (validateSender(event)) return
  const message = `Rejected preference request from untrusted sender: ${channel}`
  logger.warn(message, { senderType: event.sender.kind, senderUrl: event.senderFrame?.url })
  throw new Error(message)
}
