/** A cached value. Without `expireAt` it never expires. */
export interface CacheEntry<T = unknown> {
  value: T
  /** Milliseconds since 1970. */
  expireAt?: number
}

/** Message that mirrors a changed value to other windows. A "shared" message without `value` deletes the key. */
export type CacheSyncMessage =
  | { type: 'shared'; key: string; value?: unknown; expireAt?: number }
  | { type: 'persist'; key: string; value: unknown }

/** `ttl` is in milliseconds; without it the value never expires. */
export const toCacheEntry = (value: unknown, ttl?: number): CacheEntry =>
  ttl ? { value, expireAt: Date.now() + ttl } : { value }

/** Whether an entry has expired; it is still valid at the very moment of `expireAt`. */
export const isExpired = ({ expireAt }: CacheEntry, now = Date.now()) =>
  expireAt !== undefined && expireAt < now
