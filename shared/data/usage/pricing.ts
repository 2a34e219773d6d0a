import { z } from 'zod'

import { withoutAbsent } from '../../utils/withoutAbsent'
import type { ModelPricing } from '../model/pricing'
import type { CredentialReceipt } from '../provider/provider'

/**
 * Prices change, so each request copies the current ones when it starts, and its cost is computed from that copy. A
 * cost is complete or unknown: a call with one unpriced part has none.
 */

const price = z.number().nonnegative()

const AiUsagePricingSnapshotSchema = z.strictObject({
  currency: z.string().min(1),
  inputPerMillionTokens: price.optional(),
  outputPerMillionTokens: price.optional(),
  cacheReadPerMillionTokens: price.optional(),
  cacheWritePerMillionTokens: price.optional(),
  perImage: z.strictObject({ price, unit: z.string() }).optional(),
  capturedAt: z.iso.datetime({ offset: true }),
})
export type AiUsagePricingSnapshot = Readonly<z.infer<typeof AiUsagePricingSnapshotSchema>>

type Pricing = Partial<ModelPricing>

/** The currency that all token prices share; undefined when they differ. */
function pricingCurrency({ input, output, cacheRead, cacheWrite }: Pricing): string | undefined {
  const currencies = new Set(
    [input, output, cacheRead, cacheWrite].flatMap((tier) => (tier ? [tier.currency] : [])),
  )
  return currencies.size === 1 ? [...currencies][0] : undefined
}

export function createAiUsagePricingSnapshot(
  pricing: Pricing | null | undefined,
  capturedAt = new Date().toISOString(),
): AiUsagePricingSnapshot | null {
  const currency = pricing && pricingCurrency(pricing)
  if (!currency) return null
  const { input, output, cacheRead, cacheWrite, perImage } = pricing
  return sealSnapshot({
    currency,
    inputPerMillionTokens: input?.perMillionTokens ?? undefined,
    outputPerMillionTokens: output?.perMillionTokens ?? undefined,
    cacheReadPerMillionTokens: cacheRead?.perMillionTokens ?? undefined,
    cacheWritePerMillionTokens: cacheWrite?.perMillionTokens ?? undefined,
    perImage: perImage && { price: perImage.price, unit: perImage.unit ?? 'image' },
    capturedAt,
  })
}

/** Validates and freezes a snapshot; an invalid one becomes null. */
function sealSnapshot(snapshot: unknown): AiUsagePricingSnapshot | null {
  const checked = AiUsagePricingSnapshotSchema.safeParse(withoutAbsent(snapshot ?? {}))
  return checked.success ? deepFreeze(checked.data) : null
}

// ---- context of a request, captured when it starts ----------------------------------------------------

export interface AiUsageSource {
  type: string
  id?: string | null
  name?: string | null
  icon?: string | null
}

export interface AiUsageMessageRef {
  kind: 'chat' | 'agent-session'
  id: string
}

export interface AiUsageCaptureContext {
  readonly providerId: string
  readonly providerName: string | null
  /** The id sent to the service. */
  readonly modelId: string
  readonly modelName: string | null
  readonly pricingSnapshot: AiUsagePricingSnapshot | null
  readonly trustProviderReportedCost: boolean
  readonly reportedCostCurrency: string | null
  readonly credentialReceipt: Readonly<CredentialReceipt>
  readonly source: Readonly<AiUsageSource> | null
  readonly messageRef: Readonly<AiUsageMessageRef> | null
}

export interface AiUsageCaptureInput {
  providerId: string
  providerName?: string | null
  modelId: string
  modelName?: string | null
  /** Prices from which a snapshot is created now, unless `pricingSnapshot` is given. */
  pricing?: Pricing | null
  capturedAt?: string
  /** A snapshot that was taken earlier; null means that there are no prices. */
  pricingSnapshot?: AiUsagePricingSnapshot | null
  trustProviderReportedCost?: boolean
  reportedCostCurrency?: string | null
  credentialReceipt?: CredentialReceipt
  source?: AiUsageSource | null
  messageRef?: AiUsageMessageRef | null
}

export function createAiUsageCaptureContext(input: AiUsageCaptureInput): AiUsageCaptureContext {
  return deepFreeze({
    providerId: input.providerId,
    providerName: input.providerName ?? null,
    modelId: input.modelId,
    modelName: input.modelName ?? null,
    pricingSnapshot:
      input.pricingSnapshot === undefined
        ? createAiUsagePricingSnapshot(input.pricing, input.capturedAt)
        : sealSnapshot(input.pricingSnapshot),
    trustProviderReportedCost: input.trustProviderReportedCost === true,
    reportedCostCurrency: input.reportedCostCurrency ?? null,
    credentialReceipt: structuredClone(input.credentialReceipt ?? { attribution: 'unknown' }),
    source: structuredClone(input.source ?? null),
    messageRef: structuredClone(input.messageRef ?? null),
  })
}

// ---- cost of a request --------------------------------------------------------------------------------

export interface LanguageUsage {
  inputTokens?: number
  outputTokens?: number
  inputTokenDetails?: { noCacheTokens?: number; cacheReadTokens?: number; cacheWriteTokens?: number }
}

interface ComputedCost {
  amount: number
  breakdown: Record<string, number>
}

export type UsageModality = 'language' | 'image' | 'embedding' | 'rerank'

export function computedCost(
  invocation: { modality: UsageModality; usage?: LanguageUsage; imageCount?: number },
  snapshot: AiUsagePricingSnapshot | null,
): ComputedCost | null {
  const { modality, usage, imageCount } = invocation
  if (!snapshot || modality === 'rerank') return null
  if (modality !== 'image') return usage ? computeLanguageCost(usage, snapshot) : null
  if (snapshot.perImage?.unit !== 'image' || imageCount === undefined) return null
  const amount = imageCount * snapshot.perImage.price
  return { amount, breakdown: { image: amount } }
}

function computeLanguageCost(usage: LanguageUsage, snapshot: AiUsagePricingSnapshot): ComputedCost | null {
  const { cacheReadTokens, cacheWriteTokens } = usage.inputTokenDetails ?? {}
  const { inputPerMillionTokens: inputPrice } = snapshot
  const components: [name: string, count: number | undefined, price: number | undefined][] = [
    ['input', uncachedTokens(usage), inputPrice],
    ['cacheRead', cacheReadTokens, snapshot.cacheReadPerMillionTokens ?? inputPrice],
    ['cacheWrite', cacheWriteTokens, snapshot.cacheWritePerMillionTokens ?? inputPrice],
    ['output', usage.outputTokens, snapshot.outputPerMillionTokens],
  ]
  if (components.every(([, count]) => count === undefined)) return null

  const breakdown: Record<string, number> = {}
  for (const [name, count, perMillion] of components) {
    if (count === undefined) continue
    if (perMillion !== undefined) breakdown[name] = (count * perMillion) / 1_000_000
    else if (count > 0) return null
  }
  const amount = sum(breakdown)
  return isAmount(amount) ? { amount, breakdown } : null
}

function uncachedTokens({ inputTokens, inputTokenDetails = {} }: LanguageUsage): number | undefined {
  const { noCacheTokens, cacheReadTokens = 0, cacheWriteTokens = 0 } = inputTokenDetails
  if (noCacheTokens !== undefined || inputTokens === undefined) return noCacheTokens
  return Math.max(0, inputTokens - cacheReadTokens - cacheWriteTokens)
}

/** The provider's own cost breakdown, if it adds up to the provider's amount; otherwise null. */
export function completeProviderBreakdown(
  amount: number,
  breakdown: Record<string, number> | null | undefined,
): Record<string, number> | null {
  const parts = Object.values(breakdown ?? {})
  if (!parts.length || !parts.every(isAmount)) return null
  const tolerance = Math.max(1e-9, Math.abs(amount) * 1e-9)
  return Math.abs(sum(breakdown!) - amount) <= tolerance ? { ...breakdown! } : null
}

export const isAmount = (value: number) => Number.isFinite(value) && value >= 0

const sum = (breakdown: Record<string, number>) =>
  Object.values(breakdown).reduce((total, part) => total + part, 0)

function deepFreeze<Value>(value: Value): Value {
  if (typeof value === 'object' && value !== null && !Object.isFrozen(value)) {
    Object.freeze(value)
    for (const member of Object.values(value)) deepFreeze(member)
  }
  return value
}
