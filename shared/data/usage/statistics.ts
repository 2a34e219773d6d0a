import type { AiUsageRecord } from './records'

/** Criterion by which usage is grouped. */
export type UsageGrouping = 'provider' | 'apiKey' | 'model' | 'source'
/** Metric by which the groups are sorted. */
export type UsageMetric = 'totalCost' | 'totalTokens' | 'requestCount'

/** Identifies the group of a bucket; only the fields of its grouping are set. */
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
  /** Currency of `totalCost`, which leaves out costs in others. */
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
  /** Requests whose token counts are estimates. */
  estimatedRequestCount: number
  /** Requests whose cost is unknown. */
  unpricedRequestCount: number
}

export interface UsageBucket extends UsageMetrics, UsageGroupIdentity {
  groupBy?: UsageGrouping
}

export interface UsageStatistics {
  /** The largest first. */
  buckets: UsageBucket[]
  totals: UsageMetrics
  /** Usage of the groups that are not among the buckets. */
  other: UsageMetrics
  /** All currencies of recorded costs, the most frequent first. */
  currencies: string[]
}

/** The usage of one local day, or of one group on that day. */
export interface UsageTimelinePoint extends UsageMetrics, UsageGroupIdentity {
  /** "2024-03-06" */
  date: string
  /** Set on the sum of all groups that are not among the largest. */
  isOther?: true
}
