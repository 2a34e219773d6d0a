import type { AiUsageRecord } from './records'

/** What to split usage by … */
export type UsageGrouping = 'provider' | 'apiKey' | 'model' | 'source'
/** … and what ranks the groups. */
export type UsageMetric = 'totalCost' | 'totalTokens' | 'requestCount'

/** Says which group a bucket stands for; only the members of its grouping are there. */
export type UsageGroupIdentity = Partial<
  Pick<
    AiUsageRecord,
    | 'providerId'
    | 'providerName'
    | 'modelId'
    | 'apiKeyId'
    | 'apiKeyLabel'
    | 'apiKeyMasked'
    | 'apiKeyAttribution'
    | 'authMethod'
    | 'sourceType'
    | 'sourceId'
    | 'sourceName'
    | 'sourceIcon'
  >
>

export interface UsageMetrics {
  /** Costs in other currencies are left out of `totalCost`. */
  costCurrency: string | null
  totalCost: number
  totalInputTokens: number
  totalOutputTokens: number
  totalTokens: number
  totalNoCacheTokens: number
  totalCacheReadTokens: number
  totalCacheWriteTokens: number
  recordCount: number
  requestCount: number
  /** Of these the number was only estimated. */
  estimatedRequestCount: number
  /** Nobody knows what these cost. */
  unpricedRequestCount: number
}

export interface UsageBucket extends UsageMetrics, UsageGroupIdentity {
  groupBy?: UsageGrouping
}

export interface UsageStatistics {
  /** The greatest first. */
  buckets: UsageBucket[]
  totals: UsageMetrics
  /** What the buckets leave over. */
  other: UsageMetrics
  /** All currencies in which something was priced, the most frequent first. */
  currencies: string[]
}

/** The usage of one local day, or of one group on that day. */
export interface UsageTimelinePoint extends UsageMetrics, UsageGroupIdentity {
  /** "2024-03-06" */
  date: string
  /** All groups together that are not among the greatest. */
  isOther?: true
}
