import { z } from 'zod'

export const CURRENCY = { USD: 'USD', CNY: 'CNY' } as const

const PricingTierSchema = z.object({
  /** Null: the price is not known. */
  perMillionTokens: z.number().nonnegative().nullable(),
  currency: z.string().min(1).default(CURRENCY.USD),
})

export const ModelPricingSchema = z.object({
  input: PricingTierSchema,
  output: PricingTierSchema,
  cacheRead: PricingTierSchema.optional(),
  cacheWrite: PricingTierSchema.optional(),
  perImage: z.object({ price: z.number().nonnegative(), unit: z.string().optional() }).optional(),
  perMinute: z.object({ price: z.number().nonnegative() }).optional(),
})
export type ModelPricing = z.infer<typeof ModelPricingSchema>
