import { describe, expect, it } from 'vitest'

import type { ModelPricing } from '../model/pricing'
import {
  completeProviderBreakdown,
  computedCost,
  createAiUsageCaptureContext,
  createAiUsagePricingSnapshot,
  type LanguageUsage,
} from './pricing'

const tier = (perMillionTokens: number | null, currency = 'USD') => ({ perMillionTokens, currency })
const pricing: ModelPricing = { input: tier(3), output: tier(15) }
const snapshot = createAiUsagePricingSnapshot(pricing)!

describe('snapshots', () => {
  it.each<[string, Partial<ModelPricing> | null]>([
    ['no prices', null],
    ['two currencies', { input: tier(3), output: tier(15, 'CNY') }],
    ['images alone', { perImage: { price: 1 } }],
    ['a negative price', { input: tier(-1), output: tier(1) }],
  ])('there is none of %s', (_, given) => {
    expect(createAiUsagePricingSnapshot(given)).toBeNull()
  })

  it('cannot be changed, nor by what it was taken from', () => {
    const source = { type: 'assistant', name: 'Ada' }
    const context = createAiUsageCaptureContext({ providerId: 'p', modelId: 'm', pricing, source })
    source.name = 'Bob'
    expect(context.source?.name).toBe('Ada')
    expect(context.credentialReceipt).toEqual({ attribution: 'unknown' })
    expect(() => Object.assign(context.pricingSnapshot!, { currency: 'EUR' })).toThrow(TypeError)
    expect(
      createAiUsageCaptureContext({ providerId: 'p', modelId: 'm', pricing, pricingSnapshot: null })
        .pricingSnapshot,
    ).toBeNull()
  })
})

describe('cost', () => {
  it.each<[string, LanguageUsage, Record<string, number> | null]>([
    ['input and output', { inputTokens: 1000, outputTokens: 500 }, { input: 0.003, output: 0.0075 }],
    [
      'cached input at the input price',
      { inputTokens: 1000, inputTokenDetails: { cacheReadTokens: 400 } },
      { input: 0.0018, cacheRead: 0.0012 },
    ],
    ['nothing counted', {}, null],
    ['an idle call', { inputTokens: 0, outputTokens: 0 }, { input: 0, output: 0 }],
  ])('of %s', (_, usage, breakdown) => {
    const cost = computedCost({ modality: 'language', usage }, snapshot)
    expect(cost?.breakdown ?? null).toEqual(breakdown && expect.objectContaining(breakdown))
  })

  it('is whole or none', () => {
    const inputOnly = createAiUsagePricingSnapshot({ input: tier(3), output: tier(null) })
    const usage = { inputTokens: 1000, outputTokens: 1 }
    expect(computedCost({ modality: 'language', usage }, inputOnly)).toBeNull()
    expect(computedCost({ modality: 'rerank', usage }, snapshot)).toBeNull()
  })

  it('of images counts pieces', () => {
    const priced = (unit?: string) =>
      createAiUsagePricingSnapshot({ ...pricing, perImage: { price: 0.04, unit } })
    expect(computedCost({ modality: 'image', imageCount: 2 }, priced())?.amount).toBe(0.08)
    expect(computedCost({ modality: 'image', imageCount: 2 }, priced('megapixel'))).toBeNull()
    expect(computedCost({ modality: 'image' }, priced())).toBeNull()
  })

  it('of a provider keeps only a breakdown that adds up', () => {
    expect(completeProviderBreakdown(0.02, { prompt: 0.01, completion: 0.01 })).not.toBeNull()
    expect(completeProviderBreakdown(0.02, { prompt: 0.01, completion: 0.009 })).toBeNull()
    expect(completeProviderBreakdown(0.02, { prompt: 0.03, credit: -0.01 })).toBeNull()
  })
})
