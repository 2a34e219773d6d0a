import {
  type AiUsageRecord,
  completeProviderBreakdown,
  computedCost,
  isAmount,
  type LegacyUsage,
  type UsageCounts,
  type UsageInvocation,
} from '@shared/data/usage'
import { z } from 'zod'

import { timestampToISO } from '../db/rows'
import type { aiUsageRecordTable } from '../db/schema'

export type UsageRow = typeof aiUsageRecordTable.$inferSelect
export type NewUsageRow = Omit<UsageRow, 'id'>

export function invocationToRow(invocation: UsageInvocation): NewUsageRow {
  const { requestId, context, modality, usage, imageCount, metrics = {}, completedAt } = invocation
  const { credentialReceipt: receipt } = context
  const key = receipt.attribution === 'explicit' || receipt.attribution === 'matched' ? receipt : undefined
  return {
    requestId,
    recordKind: 'invocation',
    requestCount: 1,
    messageKind: context.messageRef?.kind ?? null,
    messageId: context.messageRef?.id ?? null,
    providerId: context.providerId,
    providerName: context.providerName,
    modelId: context.modelId,
    modelName: context.modelName,
    ...sourceColumns(context.source),
    modality,
    apiKeyId: key?.id ?? null,
    apiKeyLabel: key?.label ?? null,
    apiKeyMasked: key?.masked ?? null,
    apiKeyAttribution: receipt.attribution,
    authMethod: receipt.attribution === 'auth' ? receipt.method : null,
    ...countTokens(usage),
    imageCount: modality === 'image' ? count(imageCount ?? 0, 'imageCount') : null,
    ...costOf(invocation),
    pricingSnapshot: context.pricingSnapshot,
    timeFirstTokenMs: count(metrics.timeFirstTokenMs, 'timeFirstTokenMs'),
    timeCompletionMs: count(metrics.timeCompletionMs, 'timeCompletionMs'),
    timeThinkingMs: count(metrics.timeThinkingMs, 'timeThinkingMs'),
    createdAt: count(completedAt, 'completedAt')!,
  }
}

export function legacyToRow(input: LegacyUsage): NewUsageRow {
  const { messageRef, modality = 'language', cost } = input
  if (cost && !isAmount(cost.amount)) throw new RangeError(`cost.amount is not valid: ${cost.amount}`)
  if (cost?.breakdown && !Object.values(cost.breakdown).every(isAmount)) {
    throw new RangeError('cost.breakdown holds an invalid amount')
  }
  return {
    requestId: input.requestId,
    recordKind: 'legacy-aggregate',
    requestCount: count(input.requestCount, 'requestCount')!,
    messageKind: messageRef.kind,
    messageId: messageRef.id,
    providerId: input.providerId ?? null,
    providerName: input.providerName ?? null,
    modelId: input.modelId ?? null,
    modelName: input.modelName ?? null,
    ...sourceColumns(input.source),
    modality,
    apiKeyId: null,
    apiKeyLabel: null,
    apiKeyMasked: null,
    apiKeyAttribution: 'unknown',
    authMethod: null,
    ...countTokens(input.usage),
    imageCount: modality === 'image' ? 0 : null,
    ...(cost
      ? {
          cost: cost.amount,
          costCurrency: cost.currency,
          costSource: cost.source,
          costBreakdown: cost.breakdown ?? null,
        }
      : UNPRICED),
    pricingSnapshot: cost?.pricingSnapshot ?? null,
    timeFirstTokenMs: null,
    timeCompletionMs: null,
    timeThinkingMs: null,
    createdAt: count(input.createdAt, 'createdAt')!,
  }
}

export const rowToRecord = ({ createdAt, ...row }: UsageRow): AiUsageRecord => ({
  ...row,
  createdAt: timestampToISO(createdAt),
})

const CountSchema = z.int().nonnegative()

function count(value: number | null | undefined, field: string): number | null {
  if (value === undefined || value === null) return null
  if (!CountSchema.safeParse(value).success) throw new RangeError(`${field} is not a valid count: ${value}`)
  return value
}

const countTokens = (usage: UsageCounts = {}) => ({
  inputTokens: count(usage.inputTokens, 'inputTokens'),
  outputTokens: count(usage.outputTokens, 'outputTokens'),
  totalTokens: count(usage.totalTokens, 'totalTokens'),
  reasoningTokens: count(usage.reasoningTokens, 'reasoningTokens'),
  noCacheTokens: count(usage.noCacheTokens, 'noCacheTokens'),
  cacheReadTokens: count(usage.cacheReadTokens, 'cacheReadTokens'),
  cacheWriteTokens: count(usage.cacheWriteTokens, 'cacheWriteTokens'),
})

const sourceColumns = (source: LegacyUsage['source']) => ({
  sourceType: source?.type ?? null,
  sourceId: source?.id ?? null,
  sourceName: source?.name ?? null,
  sourceIcon: source?.icon ?? null,
})

type Cost = Pick<UsageRow, 'cost' | 'costCurrency' | 'costSource' | 'costBreakdown'>
const UNPRICED: Cost = { cost: null, costCurrency: null, costSource: null, costBreakdown: null }

/** What the service says, where it can be trusted; else what the prices of that moment give. */
function costOf({ context, modality, usage, imageCount, providerCost }: UsageInvocation): Cost {
  const { pricingSnapshot, trustProviderReportedCost } = context
  if (trustProviderReportedCost && providerCost && isAmount(providerCost.amount)) {
    const { amount, currency, breakdown } = providerCost
    return {
      cost: amount,
      costCurrency: currency ?? null,
      costSource: 'provider',
      costBreakdown: completeProviderBreakdown(amount, breakdown),
    }
  }
  const { noCacheTokens, cacheReadTokens, cacheWriteTokens } = usage ?? {}
  const details = { noCacheTokens, cacheReadTokens, cacheWriteTokens }
  const computed = computedCost(
    { modality, usage: usage && { ...usage, inputTokenDetails: details }, imageCount },
    pricingSnapshot,
  )
  if (!computed) return UNPRICED
  return {
    cost: computed.amount,
    costCurrency: pricingSnapshot!.currency,
    costSource: 'computed',
    costBreakdown: computed.breakdown,
  }
}
