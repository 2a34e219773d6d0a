import { type PreferenceKey, type Preferences, PRIVATE_PREFERENCE_KEYS } from '@shared/data/preference'
import { use, useCallback, useEffect, useMemo, useSyncExternalStore } from 'react'

import { loggerService } from '@renderer/services/LoggerService'
import { preferenceService, type WriteOptions } from '@renderer/services/PreferenceService'

import { useLatest } from './useLatest'

const logger = loggerService.withContext('usePreference')

/**
 * A setting and the way to change it:
 *
 *     const [themeMode, setThemeMode] = usePreference('ui.theme_mode')
 *
 * The value follows changes made anywhere. The setter rejects when the value was refused.
 */
export function usePreference<Key extends PreferenceKey>(
  key: Key,
  options?: WriteOptions,
): [value: Preferences[Key], setValue: (value: Preferences[Key]) => Promise<void>] {
  const subscribe = useMemo(() => preferenceService.subscribeChange(key), [key])
  const value = useSyncExternalStore(subscribe, () => preferenceService.peek(key))
  useLoaded([key])

  const latestOptions = useLatest(options)
  const setValue = useCallback(
    async (next: Preferences[Key]) => {
      try {
        await preferenceService.set(key, next, latestOptions.current)
      } catch (error) {
        logger.error(`Failed to set preference ${key}:`, error)
        throw error
      }
    },
    [key, latestOptions],
  )
  return [value, setValue]
}

type KeyMap = Readonly<Record<string, PreferenceKey>>
export type Values<Keys extends KeyMap> = { [Name in keyof Keys]: Preferences[Keys[Name]] }

/**
 * Several settings under names of the caller's choice, written together:
 *
 *     const [{ host }, setValues] = useMultiplePreferences({ host: 'data.backup.webdav.host' })
 *
 * The values stay the same record until one of them changes.
 */
export function useMultiplePreferences<Keys extends KeyMap>(
  keys: Keys,
  options?: WriteOptions,
): [values: Values<Keys>, setValues: (values: Partial<Values<Keys>>) => Promise<void>] {
  // Compared by content, so that callers may pass a new object with each render.
  const signature = JSON.stringify(keys)
  const store = useMemo(() => createStore(JSON.parse(signature) as Keys), [signature])
  const values = useSyncExternalStore(store.subscribe, store.getSnapshot)
  useLoaded(Object.values(keys))

  const latestOptions = useLatest(options)
  const setValues = useCallback(
    async (next: Partial<Values<Keys>>) => {
      const named = Object.entries(next).filter(([name]) => Object.hasOwn(store.keys, name))
      const updates = Object.fromEntries(named.map(([name, value]) => [store.keys[name]!, value]))
      try {
        await preferenceService.setMultiple(updates, latestOptions.current)
      } catch (error) {
        logger.error('Failed to update preferences:', error)
        throw error
      }
    },
    [store, latestOptions],
  )
  return [values, setValues]
}

function createStore<Keys extends KeyMap>(keys: Keys) {
  let snapshot: Values<Keys> | undefined
  const read = (name: string) => preferenceService.peek(keys[name]!)
  return {
    keys,
    subscribe(listener: () => void) {
      const stops = Object.values(keys).map((key) => preferenceService.subscribeChange(key)(listener))
      return () => stops.forEach((stop) => stop())
    },
    getSnapshot(): Values<Keys> {
      const names = Object.keys(keys)
      const isCurrent = snapshot && names.every((name) => Object.is(snapshot![name], read(name)))
      if (!isCurrent) snapshot = Object.fromEntries(names.map((name) => [name, read(name)])) as Values<Keys>
      return snapshot!
    },
  }
}

/**
 * Loads preferences and follows their changes. The component suspends for secrets: no window loads them in advance, and
 * a form that began with an empty password would store it.
 */
function useLoaded(keys: readonly PreferenceKey[]): void {
  // Also for those that are loaded, because React expects the same hooks when it renders again after suspending.
  for (const key of keys) if (PRIVATE_PREFERENCE_KEYS.has(key)) use(preferenceService.readSecret(key))

  const signature = keys.join()
  useEffect(() => {
    void preferenceService.preload(signature.split(',') as PreferenceKey[])
  }, [signature])
}
