/** A value with its end; without one it stays. */
export interface CacheEntry<T = unknown> {
  value: T
  /** Milliseconds since 1970. */
  expireAt?: number
}

/** What travels when a mirrored value changes. A "shared" message without `value` deletes the key. */
export type CacheSyncMessage =
  | { type: 'shared'; key: string; value?: unknown; expireAt?: number }
  | { type: 'persist'; key: string; value: unknown }

/** `ttl` in milliseconds; without one the value stays. */
export const toCacheEntry = (value: unknown, ttl?: number): CacheEntry =>
  ttl ? { value, expireAt: Date.now() + ttl } : { value }

/** An entry is valid up to and including the moment of its end. */
export const isExpired = ({ expireAt }: CacheEntry, now = Date.now()) =>
  expireAt !== undefined && expireAt < now
