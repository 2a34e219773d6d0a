import { type CacheEntry, isExpired } from '@shared/data/cache'

interface TierSummary {
  totalCount: number
  validCount: number
  expiredCount: number
  withTTLCount: number
  hookReferences: number
  estimatedBytes: number
}

interface EntryDetails {
  key: string
  hasValue: boolean
  hasTTL: boolean
  isExpired: boolean
  expireAt?: number
  /** Milliseconds. */
  remainingTTL?: number
  hookCount: number
}

type TierName = 'memory' | 'shared' | 'persist'

export interface CacheStats {
  collectedAt: number
  summary: Record<TierName, TierSummary> & { total: TierSummary & { estimatedSize: string } }
  /** Empty unless they were asked for. */
  details: Record<TierName, EntryDetails[]>
}

export function statsOf(
  tiers: Record<TierName, [string, CacheEntry][]>,
  hookCounts: ReadonlyMap<string, number>,
  includeDetails: boolean,
): CacheStats {
  const now = Date.now()
  const summarize = (entries: [string, CacheEntry][]): TierSummary => {
    const expiredCount = entries.filter(([, entry]) => isExpired(entry, now)).length
    return {
      totalCount: entries.length,
      validCount: entries.length - expiredCount,
      expiredCount,
      withTTLCount: entries.filter(([, entry]) => entry.expireAt !== undefined).length,
      hookReferences: sum(entries.map(([key]) => hookCounts.get(key) ?? 0)),
      estimatedBytes: sum(entries.map(([key, entry]) => estimateBytes(key) + estimateBytes(entry.value))),
    }
  }
  const describe = (entries: [string, CacheEntry][]): EntryDetails[] =>
    entries.map(([key, entry]) => ({
      key,
      hasValue: entry.value !== undefined,
      hasTTL: entry.expireAt !== undefined,
      isExpired: isExpired(entry, now),
      expireAt: entry.expireAt,
      remainingTTL: entry.expireAt !== undefined && !isExpired(entry, now) ? entry.expireAt - now : undefined,
      hookCount: hookCounts.get(key) ?? 0,
    }))

  const { memory, shared, persist } = tiers
  const total = summarize([...memory, ...shared, ...persist])
  const details = includeDetails ? describe : () => []
  return {
    collectedAt: now,
    summary: {
      memory: summarize(memory),
      shared: summarize(shared),
      persist: summarize(persist),
      total: { ...total, estimatedSize: `${(total.estimatedBytes / 1024).toFixed(1)} KB` },
    },
    details: { memory: details(memory), shared: details(shared), persist: details(persist) },
  }
}

const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0)

/** As the page holds texts; what can't be written down counts nothing. */
function estimateBytes(value: unknown): number {
  try {
    return (JSON.stringify(value)?.length ?? 0) * 2
  } catch {
    return 0 // It refers to itself, or holds a big integer.
  }
}
