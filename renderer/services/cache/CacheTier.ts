import { type CacheEntry, isExpired } from '@shared/data/cache'

import { loggerService } from '../LoggerService'
import { isDeepEqual } from '../shareStructure'

const logger = loggerService.withContext('CacheService')

const SWEEP_INTERVAL_MS = 60_000

/** Values by key, some of which end by themselves. One that has ended counts as absent. */
export class CacheTier {
  private readonly entries = new Map<string, CacheEntry>()
  private lastSweep = Date.now()

  constructor(private readonly name: 'memory' | 'shared') {}

  get(key: string): CacheEntry | undefined {
    const entry = this.entries.get(key)
    return entry && !isExpired(entry) ? entry : undefined
  }

  /** What changed: the value, or only its end, or nothing. */
  set(key: string, entry: CacheEntry): 'value' | 'expiry' | null {
    this.sweep()
    const old = this.get(key)
    if (!old || !isDeepEqual(old.value, entry.value)) {
      this.entries.set(key, entry)
      logger.verbose(`Updated ${this.name} cache for key "${key}"`)
      return 'value'
    }
    if (old.expireAt === entry.expireAt) {
      logger.verbose(`Skipped ${this.name} cache update for key "${key}" - value and TTL unchanged`)
      return null
    }
    this.entries.set(key, { value: old.value, expireAt: entry.expireAt })
    logger.verbose(`Updated TTL for ${this.name} cache key "${key}"`)
    return 'expiry'
  }

  /** Whether there was something to delete. */
  delete(key: string): boolean {
    const existed = this.get(key) !== undefined
    this.entries.delete(key)
    logger.verbose(
      existed
        ? `Deleted ${this.name} cache key "${key}"`
        : `Skipped ${this.name} cache delete for key "${key}" - not exists`,
    )
    return existed
  }

  clear(): void {
    this.entries.clear()
  }

  /** With those that have ended and were not swept yet. */
  all(): [string, CacheEntry][] {
    return [...this.entries]
  }

  /** Values that nobody reads any more must not pile up. */
  private sweep(): void {
    const now = Date.now()
    if (now - this.lastSweep < SWEEP_INTERVAL_MS) return
    this.lastSweep = now
    for (const [key, entry] of this.entries) if (isExpired(entry, now)) this.entries.delete(key)
  }
}
