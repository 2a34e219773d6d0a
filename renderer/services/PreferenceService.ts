import { DefaultBootConfig } from '@shared/data/bootConfig'
import {
  BOOT_CONFIG_PREFIX,
  DefaultPreferences,
  type PreferenceKey,
  type Preferences,
  PRIVATE_PREFERENCE_KEYS,
} from '@shared/data/preference'
import type { Unsubscribe } from '@shared/ipc/bridge'

import { KeyedListeners } from './KeyedListeners'
import { loggerService } from './LoggerService'
import { isDeepEqual } from './shareStructure'

const logger = loggerService.withContext('PreferenceService')

export interface WriteOptions {
  /** Default true: the window shows the new value at once, and the old one again if it is refused. */
  optimistic?: boolean
}

/** A value on its way to the main process. */
interface Write {
  value: unknown
  /** Resolves when it was stored or refused. */
  ended: Promise<void>
}

/**
 * The user's settings as this window knows them. Reading never fails: without an answer there is the default.
 * Components use `usePreference`.
 */
class PreferenceService {
  /** What the main process holds, of the keys that somebody has asked for. */
  private readonly stored = new Map<PreferenceKey, unknown>()
  /** By key, oldest first. The latest one is what the window shows. */
  private readonly writes = new Map<PreferenceKey, Write[]>()
  private readonly subscribedKeys = new Set<PreferenceKey>()
  private readonly listeners = new KeyedListeners<PreferenceKey>()
  private readonly secretReads = new Map<PreferenceKey, Promise<unknown>>()

  constructor() {
    if (window.api?.preference) window.api.preference.onChanged(this.handleChange)
    else logger.error('Preference API not available in preload context')
  }

  // ---- reading ------------------------------------------------------------------------------------------

  async get<Key extends PreferenceKey>(key: Key): Promise<Preferences[Key]> {
    const values = await this.getMultipleRaw([key])
    return values[key]
  }

  /** `{ host: 'data.backup.webdav.host' }` gives `{ host: "https://…" }`. */
  async getMultiple<Keys extends Readonly<Record<string, PreferenceKey>>>(
    keys: Keys,
  ): Promise<{ [Name in keyof Keys]: Preferences[Keys[Name]] }> {
    const values = await this.getMultipleRaw(Object.values(keys))
    const entries = Object.entries(keys).map(([name, key]) => [name, values[key]])
    return Object.fromEntries(entries) as { [Name in keyof Keys]: Preferences[Keys[Name]] }
  }

  async getMultipleRaw<Key extends PreferenceKey>(keys: readonly Key[]): Promise<Pick<Preferences, Key>> {
    const missing = keys.filter((key) => !this.isCached(key))
    // Followed before they are read, so that no change slips in between.
    const following = this.follow(keys)
    if (missing.length) {
      try {
        const read: Partial<Preferences> = await window.api.preference.getMultipleRaw(missing)
        // News that have come meanwhile are as new, or newer.
        for (const key of missing) if (this.stored.get(key) === undefined) this.store(key, read[key])
      } catch (error) {
        logger.error(`Failed to get preferences ${missing.join(', ')}:`, error)
      }
    }
    await following
    return Object.fromEntries(keys.map((key) => [key, this.peek(key)])) as Pick<Preferences, Key>
  }

  /** Undefined until the value was read. */
  getCachedValue<Key extends PreferenceKey>(key: Key): Preferences[Key] | undefined {
    const write = this.writes.get(key)?.at(-1)
    return (write ? write.value : this.stored.get(key)) as Preferences[Key] | undefined
  }

  /** The value to show now: the default until the stored one was read. */
  peek<Key extends PreferenceKey>(key: Key): Preferences[Key] {
    const value = this.getCachedValue(key)
    return value === undefined ? getDefaultValue(key) : value
  }

  isCached(key: PreferenceKey): boolean {
    return this.getCachedValue(key) !== undefined
  }

  /** Has the values at hand for the first render. */
  async preload(keys: readonly PreferenceKey[]): Promise<void> {
    await this.getMultipleRaw(keys)
  }

  /** All but the secrets, which only the pages that edit them should hold. */
  async preloadAll(): Promise<void> {
    const keys = allKeys.filter((key) => !PRIVATE_PREFERENCE_KEYS.has(key))
    await this.preload(keys)
    logger.info(`Loaded all ${keys.filter((key) => this.isCached(key)).length} preferences into cache`)
  }

  /** The one attempt to read a secret that a view waits for. */
  readSecret(key: PreferenceKey): Promise<unknown> {
    const reading = this.secretReads.get(key) ?? this.get(key)
    this.secretReads.set(key, reading)
    return reading
  }

  /** Calls back whenever the window's value of the key changes. */
  subscribeChange(key: PreferenceKey) {
    return (listener: () => void): Unsubscribe => this.listeners.add(key, listener)
  }

  // ---- writing ------------------------------------------------------------------------------------------

  /** Resolves when the value is stored; rejects when the main process refused it. */
  async set<Key extends PreferenceKey>(
    key: Key,
    value: Preferences[Key],
    { optimistic = true }: WriteOptions = {},
  ): Promise<void> {
    const send = () => window.api.preference.set(key, value)
    await (optimistic
      ? this.writeOptimistically([[key, value]], send)
      : this.writeLater([[key, value]], send))
  }

  /** All values or none. */
  async setMultiple(values: Partial<Preferences>, { optimistic = true }: WriteOptions = {}): Promise<void> {
    const entries = Object.entries(values) as [PreferenceKey, unknown][]
    const send = () => window.api.preference.setMultiple(values)
    await (optimistic ? this.writeOptimistically(entries, send) : this.writeLater(entries, send))
  }

  /** Writes of one key reach the main process one after another, in the order of the calls. */
  private async writeOptimistically(
    entries: readonly (readonly [PreferenceKey, unknown])[],
    send: () => Promise<void>,
  ): Promise<void> {
    const earlier = entries.flatMap(([key]) => this.writes.get(key)?.at(-1)?.ended ?? [])
    const outcome = Promise.all(earlier).then(send)
    const ended = outcome.catch(() => {}) // The writer hears of it below.
    const writes = entries.map(([key, value]) => ({ key, write: { value, ended } }))
    for (const { key, write } of writes) {
      this.change(key, () => this.writes.set(key, [...(this.writes.get(key) ?? []), write]))
    }
    try {
      await outcome
      for (const { key, write } of writes) this.stored.set(key, write.value)
    } catch (error) {
      logger.error(
        `Optimistic update failed for ${entries.map(([key]) => key).join(', ')}, rolling back:`,
        error,
      )
      throw error
    } finally {
      for (const { key, write } of writes) this.change(key, () => this.endWrite(key, write))
    }
  }

  private async writeLater(
    entries: readonly (readonly [PreferenceKey, unknown])[],
    send: () => Promise<void>,
  ): Promise<void> {
    try {
      await send()
      for (const [key, value] of entries) this.store(key, value)
    } catch (error) {
      logger.error(`Pessimistic update failed for ${entries.map(([key]) => key).join(', ')}:`, error)
      throw error
    }
  }

  private endWrite(key: PreferenceKey, write: Write): void {
    const others = this.writes.get(key)!.filter((other) => other !== write)
    if (others.length) this.writes.set(key, others)
    else this.writes.delete(key)
  }

  // ---- keeping up ---------------------------------------------------------------------------------------

  private handleChange = (key: PreferenceKey, value: unknown): void => this.store(key, value)

  private store(key: PreferenceKey, value: unknown): void {
    if (isDeepEqual(this.stored.get(key), value)) return
    this.change(key, () => this.stored.set(key, value))
  }

  /** Tells the listeners only when the window's value is another one afterwards. */
  private change(key: PreferenceKey, apply: () => void): void {
    const before = this.getCachedValue(key)
    apply()
    if (!Object.is(before, this.getCachedValue(key))) this.listeners.tell(key)
  }

  private async follow(keys: readonly PreferenceKey[]): Promise<void> {
    const added = keys.filter((key) => !this.subscribedKeys.has(key))
    if (!added.length) return
    for (const key of added) this.subscribedKeys.add(key)
    try {
      await window.api.preference.subscribe(added)
    } catch (error) {
      // The next read tries again.
      for (const key of added) this.subscribedKeys.delete(key)
      logger.error(`Failed to subscribe to preference keys ${added.join(', ')}:`, error)
    }
  }
}

export function getDefaultValue<Key extends PreferenceKey>(key: Key): Preferences[Key] {
  const defaults: object = key.startsWith(BOOT_CONFIG_PREFIX) ? DefaultBootConfig : DefaultPreferences.default
  const name = key.startsWith(BOOT_CONFIG_PREFIX) ? key.slice(BOOT_CONFIG_PREFIX.length) : key
  return (defaults as Record<string, Preferences[Key]>)[name]!
}

const allKeys = [
  ...Object.keys(DefaultPreferences.default),
  ...Object.keys(DefaultBootConfig)
    .filter((key) => !key.startsWith('temp.'))
    .map((key) => BOOT_CONFIG_PREFIX + key),
] as PreferenceKey[]

export const preferenceService = new PreferenceService()
