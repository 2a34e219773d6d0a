import type { SharedCacheKey, SharedCacheSchema } from '@shared/data/cache'
import {
  DefaultMemoryCache,
  type MemoryCacheSchema,
  type RendererPersistCacheSchema,
} from '@shared/data/cache'
import type { Unsubscribe } from '@shared/ipc/bridge'
import { useCallback, useEffect, useMemo, useRef, useSyncExternalStore } from 'react'

import {
  cacheService,
  type MemoryCacheKey,
  type PersistCacheKey,
  type Update,
} from '@renderer/services/cache/CacheService'
import { loggerService } from '@renderer/services/LoggerService'
import { isPlainObject } from '@shared/utils/isRecord'

const logger = loggerService.withContext('useCache')

type Setter<Value> = (update: Update<Value>) => void

/** A value in the memory cache of this window. If absent, it is set to `initValue`, or to the default of its key. */
export function useCache<Key extends MemoryCacheKey>(
  key: Key,
  initValue?: MemoryCacheSchema[Key],
): [value: MemoryCacheSchema[Key], setValue: Setter<MemoryCacheSchema[Key]>] {
  const fallback = initValue === undefined ? DefaultMemoryCache[key] : initValue
  const value = useCacheValue(key, () => cacheService.get(key))
  useReference(key)
  useEffect(() => {
    if (!cacheService.has(key)) cacheService.set(key, fallback)
    if (cacheService.hasTTL(key)) warnOfTTL('useCache', key)
  }, [key, fallback])

  const setValue = useCallback<Setter<MemoryCacheSchema[Key]>>(
    (update) => cacheService.set(key, resolve(update, cacheService.get(key) ?? fallback)),
    [key, fallback],
  )
  return [value === undefined ? fallback : value, setValue]
}

/**
 * A value in the cache that all windows and the main process share. If absent, it is set to `initValue`, but only once
 * that is certain: a window that opens must not reset what is running elsewhere.
 */
export function useSharedCache<Key extends SharedCacheKey>(
  key: Key,
  initValue: SharedCacheSchema[Key],
): [value: SharedCacheSchema[Key], setValue: Setter<SharedCacheSchema[Key]>]
export function useSharedCache<Key extends SharedCacheKey>(
  key: Key,
): [value: SharedCacheSchema[Key] | undefined, setValue: Setter<SharedCacheSchema[Key]>]
export function useSharedCache<Key extends SharedCacheKey>(
  key: Key,
  initValue?: SharedCacheSchema[Key],
): [value: SharedCacheSchema[Key] | undefined, setValue: Setter<SharedCacheSchema[Key]>] {
  const value = useSharedCacheValue(key)
  useReference(key)
  useEffect(
    () =>
      cacheService.onSharedCacheReady(() => {
        if (initValue !== undefined && !cacheService.hasShared(key)) cacheService.setShared(key, initValue)
        if (cacheService.hasSharedTTL(key)) warnOfTTL('useSharedCache', key)
      }),
    [key, initValue],
  )

  const setValue = useCallback<Setter<SharedCacheSchema[Key]>>(
    (update) => {
      const current = cacheService.getShared(key) ?? initValue
      cacheService.setShared(key, resolve(update, current as SharedCacheSchema[Key]))
    },
    [key, initValue],
  )
  return [value === undefined ? initValue : value, setValue]
}

/** A value in the shared cache, for reading only; undefined while there is none. */
export function useSharedCacheValue<Key extends SharedCacheKey>(
  key: Key,
): SharedCacheSchema[Key] | undefined {
  return useCacheValue(key, () => cacheService.getShared(key))
}

/** A value in the persistent cache, which is kept across restarts. */
export function usePersistCache<Key extends PersistCacheKey>(
  key: Key,
): [value: RendererPersistCacheSchema[Key], setValue: Setter<RendererPersistCacheSchema[Key]>] {
  const value = useCacheValue(key, () => cacheService.getPersist(key))
  useReference(key)
  const setValue = useCallback<Setter<RendererPersistCacheSchema[Key]>>(
    (update) => cacheService.setPersist(key, update),
    [key],
  )
  return [value, setValue]
}

function useCacheValue<Value>(key: string, read: () => Value): Value {
  const subscribe = useCallback((listener: () => void) => cacheService.subscribe(key, listener), [key])
  return useSyncExternalStore(subscribe, read)
}

function useReference(key: string): void {
  useEffect(() => {
    cacheService.registerHook(key)
    return () => cacheService.unregisterHook(key)
  }, [key])
}

const resolve = <Value>(update: Update<Value>, current: Value): Value =>
  typeof update === 'function' ? (update as (current: Value) => Value)(current) : update

const warnOfTTL = (hook: string, key: string) =>
  logger.warn(
    `${hook} hook for key "${key}" is using a cache with TTL. This may cause unstable behavior as the value can ` +
      'expire between renders.',
  )

// ---- several values at once -----------------------------------------------------------------------------

type IsEqual<Value> = (left: Value, right: Value) => boolean

/**
 * Selects what a component needs from several values of the shared cache. It rerenders only when that changes:
 *
 *     useSharedCacheSelector(servers.map(({ id }) => `mcp.status.${id}`), (states) => states.filter(Boolean).length)
 */
export function useSharedCacheSelector<Key extends SharedCacheKey, Selection>(
  keys: readonly Key[],
  selector: (values: (SharedCacheSchema[Key] | undefined)[]) => Selection,
  isEqual: IsEqual<Selection> = shallowEqual,
): Selection {
  return useCacheKeysSelector(keys, subscribeKey, cacheService.getSharedSnapshot<Key>, selector, isEqual)
}

const subscribeKey = (key: string, listener: () => void) => cacheService.subscribe(key, listener)

/**
 * General form of `useSharedCacheSelector`, for any store with keys. `subscribe` and `readKey` must be stable
 * functions.
 */
export function useCacheKeysSelector<Key extends string, Value, Selection>(
  keys: readonly Key[],
  subscribe: (key: Key, listener: () => void) => Unsubscribe,
  readKey: (key: Key) => Value,
  selector: (values: Value[]) => Selection,
  isEqual: IsEqual<Selection> = Object.is,
): Selection {
  const signature = keys.join('\0')
  const stableKeys = useMemo(() => (signature ? (signature.split('\0') as Key[]) : []), [signature])
  const subscribeAll = useCallback(
    (listener: () => void) => {
      const stops = stableKeys.map((key) => subscribe(key, listener))
      return () => stops.forEach((stop) => stop())
    },
    [stableKeys, subscribe],
  )

  const shown = useRef<{ selection: Selection }>(undefined)
  const getSelection = useMemo(() => {
    let last: { values: Value[]; selection: Selection } | undefined
    return () => {
      const values = stableKeys.map(readKey)
      if (last && shallowEqual(last.values, values)) return last.selection
      const previous = last ?? shown.current
      const next = selector(values)
      const selection = previous && isEqual(previous.selection, next) ? previous.selection : next
      last = { values, selection }
      return selection
    }
  }, [stableKeys, readKey, selector, isEqual])

  const selection = useSyncExternalStore(subscribeAll, getSelection)
  useEffect(() => {
    shown.current = { selection }
  }, [selection])
  return selection
}

/** Equal one level deep: lists by their elements, plain records by their fields. */
export function shallowEqual(left: unknown, right: unknown): boolean {
  if (Object.is(left, right)) return true
  if (Array.isArray(left) || Array.isArray(right)) {
    if (!Array.isArray(left) || !Array.isArray(right)) return false
    return left.length === right.length && left.every((item, index) => Object.is(item, right[index]))
  }
  if (!isPlainObject(left) || !isPlainObject(right)) return false
  const keys = Object.keys(left)
  return (
    keys.length === Object.keys(right).length &&
    keys.every((key) => Object.hasOwn(right, key) && Object.is(left[key], right[key]))
  )
}
