import type { MessageStats } from '../message/stats'
import type { CredentialReceipt } from '../provider/provider'
import type {
  AiUsageCaptureContext,
  AiUsageMessageRef,
  AiUsagePricingSnapshot,
  AiUsageSource,
  UsageModality,
} from './pricing'

/** Token counts as the service reported them; counts that it omitted stay absent. */
export interface UsageCounts {
  inputTokens?: number
  outputTokens?: number
  totalTokens?: number
  reasoningTokens?: number
  noCacheTokens?: number
  cacheReadTokens?: number
  cacheWriteTokens?: number
}

export interface UsageTimes {
  timeFirstTokenMs?: number
  timeCompletionMs?: number
  timeThinkingMs?: number
}

type OrNull<Record> = { [Field in keyof Record]-?: Exclude<Record[Field], undefined> | null }

/** Record of one model call. Names, prices and API key are those at the time of the call. */
export interface AiUsageRecord extends OrNull<UsageCounts>, OrNull<UsageTimes> {
  id: string
  requestId: string
  /** "legacy-aggregate": all calls of a message that is older than the usage records. */
  recordKind: 'invocation' | 'legacy-aggregate'
  requestCount: number
  messageKind: AiUsageMessageRef['kind'] | null
  messageId: string | null
  providerId: string | null
  providerName: string | null
  modelId: string | null
  modelName: string | null
  sourceType: string | null
  sourceId: string | null
  sourceName: string | null
  sourceIcon: string | null
  modality: UsageModality
  apiKeyId: string | null
  apiKeyLabel: string | null
  apiKeyMasked: string | null
  apiKeyAttribution: CredentialReceipt['attribution']
  authMethod: string | null
  imageCount: number | null
  cost: number | null
  costCurrency: string | null
  costSource: 'provider' | 'computed' | null
  costBreakdown: Record<string, number> | null
  pricingSnapshot: AiUsagePricingSnapshot | null
  /** When the call ended. */
  createdAt: string
}

/** A model call as its caller reports it. */
export interface UsageInvocation {
  requestId: string
  context: AiUsageCaptureContext
  modality: UsageModality
  usage?: UsageCounts
  imageCount?: number
  /** Cost of the call as reported by the service. */
  providerCost?: { amount: number; currency?: string | null; breakdown?: Record<string, number> }
  metrics?: UsageTimes
  completedAt: number
}

/** Combined usage of all calls of a message that is older than the usage records. */
export interface LegacyUsage {
  requestId: string
  requestCount: number
  messageRef: AiUsageMessageRef
  providerId?: string | null
  providerName?: string | null
  modelId?: string | null
  modelName?: string | null
  source?: AiUsageSource | null
  modality?: UsageModality
  usage?: UsageCounts
  cost?: {
    amount: number
    currency: string | null
    source: 'provider' | 'computed'
    breakdown?: Record<string, number> | null
    pricingSnapshot?: AiUsagePricingSnapshot | null
  }
  createdAt: number
}

/** Output tokens per second of generation; the wait for the first token is left out. */
export function getTokensPerSecond(record: {
  outputTokens?: number | null
  timeFirstTokenMs?: number | null
  timeCompletionMs?: number | null
}): number | undefined {
  const duration = getGenerationMs(record)
  return duration && record.outputTokens ? record.outputTokens / (duration / 1000) : undefined
}

export function getGenerationMs({
  timeFirstTokenMs,
  timeCompletionMs,
}: Pick<Parameters<typeof getTokensPerSecond>[0], 'timeFirstTokenMs' | 'timeCompletionMs'>):
  | number
  | undefined {
  if (!timeCompletionMs || timeCompletionMs < 0) return undefined
  const waited = timeFirstTokenMs ?? 0
  return waited < timeCompletionMs ? timeCompletionMs - waited : timeCompletionMs
}

// ---- usage in the stats of a message --------------------------------------------------------------------

const PROJECTED = [
  'inputTokens',
  'outputTokens',
  'totalTokens',
  'inputTokenDetails',
  'outputTokenDetails',
  'requestCount',
  'estimatedRequestCount',
  'unpricedRequestCount',
  'costs',
  'providerPerformance',
] as const satisfies (keyof MessageStats)[]
export type MessageUsageProjection = Pick<MessageStats, (typeof PROJECTED)[number]>

/** Fields from before there were usage records. */
const RECORD_OWNED = ['cost', 'costCurrency', 'costSource', 'costBreakdown', 'pricingSnapshot']

/** Replaces token counts and costs in a message's stats; timing and context size stay as the runtime measured them. */
export function mergeMessageUsageProjection(
  stored: MessageStats | null | undefined,
  projection: MessageUsageProjection,
): MessageStats {
  const replaced: readonly string[] = [...PROJECTED, ...RECORD_OWNED]
  const rest: MessageStats = Object.fromEntries(
    Object.entries(stored ?? {}).filter(([name]) => !replaced.includes(name)),
  )
  const { runtimeTiming, contextTokens } = rest
  if (!runtimeTiming) return { ...rest, ...projection }
  return { runtimeTiming, ...(contextTokens !== undefined && { contextTokens }), ...projection }
}
