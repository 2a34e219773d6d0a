import type { MessageStats } from '../message/stats'
import type { CredentialReceipt } from '../provider/provider'
import type {
  AiUsageCaptureContext,
  AiUsageMessageRef,
  AiUsagePricingSnapshot,
  AiUsageSource,
  UsageModality,
} from './pricing'

/** Tokens as the service reported them; a count that it left out stays out. */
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

/** One call of a model, as it was recorded: names, prices and key are those of that moment. */
export interface AiUsageRecord extends OrNull<UsageCounts>, OrNull<UsageTimes> {
  id: string
  requestId: string
  /** A "legacy-aggregate" stands for all calls of a message from before there were records. */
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
  /** When the call was complete. */
  createdAt: string
}

/** What a caller reports of a call. */
export interface UsageInvocation {
  requestId: string
  context: AiUsageCaptureContext
  modality: UsageModality
  usage?: UsageCounts
  imageCount?: number
  /** What the service itself says the call cost. */
  providerCost?: { amount: number; currency?: string | null; breakdown?: Record<string, number> }
  metrics?: UsageTimes
  completedAt: number
}

/** What is known of all calls of an old message together. */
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

/** Output tokens in a second of generation; the wait for the first one doesn't count. */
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

// ---- what a message shows of its records ----------------------------------------------------------------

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

/** Members from before there were records. */
const RECORD_OWNED = ['cost', 'costCurrency', 'costSource', 'costBreakdown', 'pricingSnapshot']

/** Replaces what the stats say of tokens and costs; timing and context size are the runtime's. */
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
