import { z } from 'zod'

import { REASONING_ENDPOINT_TYPES } from './endpointType'

/**
 * Reasoning settings of models (controls), and how requests to an endpoint express them (wire profiles): which fields
 * switch reasoning off, leave it to the model, or set an effort or a token budget.
 */

const REASONING_EFFORT = {
  NONE: 'none',
  AUTO: 'auto',
  MINIMAL: 'minimal',
  LOW: 'low',
  MEDIUM: 'medium',
  HIGH: 'high',
  XHIGH: 'xhigh',
  MAX: 'max',
} as const
export const ReasoningEffortSchema = z.enum(REASONING_EFFORT)
export type ReasoningEffort = z.infer<typeof ReasoningEffortSchema>

/** "default" sends nothing: the model decides. */
export const ReasoningEffortOptionSchema = z.enum(['default', ...ReasoningEffortSchema.options])
export type ThinkingOption = z.infer<typeof ReasoningEffortOptionSchema>

const TokenLimitsSchema = z.object({
  min: z.number().int().nonnegative(),
  max: z.number().int().positive(),
  default: z.number().int().positive().optional(),
})
export type ThinkingTokenLimits = z.infer<typeof TokenLimitsSchema>

const ReasoningControlSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('effort'),
    values: z.array(ReasoningEffortSchema),
    default: ReasoningEffortSchema.optional(),
  }),
  TokenLimitsSchema.extend({ kind: z.literal('budget') }),
  z.object({ kind: z.literal('toggle') }),
])
export type ReasoningControl = z.infer<typeof ReasoningControlSchema>

export const ReasoningSupportSchema = z.object({
  controls: z.array(ReasoningControlSchema).optional(),
  supportedEfforts: z.array(ReasoningEffortSchema).optional(),
  thinkingTokenLimits: TokenLimitsSchema.optional(),
  defaultEffort: ReasoningEffortSchema.optional(),
  /** Which form the model understands, where the format has two. */
  wireDialect: z.enum(['effort', 'budget']).optional(),
})
export type ReasoningSupport = z.infer<typeof ReasoningSupportSchema>

/** Reasoning settings in a model record, with the efforts that users can choose. */
export const RuntimeReasoningSchema = ReasoningSupportSchema.extend({
  selectableEfforts: z.array(ReasoningEffortSchema).default([]),
})
export type RuntimeReasoning = z.infer<typeof RuntimeReasoningSchema>

export const ReasoningEndpointTypeSchema = z.enum(REASONING_ENDPOINT_TYPES)

const WireOperationSchema = z.object({
  /** Dotted path into the provider options. */
  target: z.string().min(1),
  value: z.discriminatedUnion('source', [
    z.object({ source: z.literal('literal'), value: z.union([z.string(), z.number(), z.boolean()]) }),
    z.object({ source: z.literal('effort') }),
    z.object({ source: z.literal('budget') }),
    z.object({ source: z.literal('assistant-summary') }),
  ]),
})
export type WireOperation = z.infer<typeof WireOperationSchema>

const WireBudgetSchema = z.object({
  missing: z.discriminatedUnion('type', [
    z.object({ type: z.literal('fallback'), value: z.number().int() }),
    z.object({ type: z.literal('omit-mode') }),
  ]),
  clampToMaxTokens: z.boolean().optional(),
  min: z.number().int().optional(),
  autoValue: z.number().int().optional(),
})

const WireModeSchema = z.object({
  operations: z.array(WireOperationSchema),
  effortMap: z.partialRecord(ReasoningEffortSchema, z.string()).optional(),
  budget: WireBudgetSchema.optional(),
})
export type WireMode = z.infer<typeof WireModeSchema>

const WireProfileSchema = z.union([
  z.strictObject({ disabled: z.literal(true) }),
  z.strictObject({
    off: WireModeSchema.optional(),
    /** For models whose reasoning can't be switched off: the nearest setting. Absent: their lowest effort. */
    least: WireModeSchema.optional(),
    auto: WireModeSchema.optional(),
    effort: WireModeSchema.optional(),
  }),
])
export type WireProfile = z.infer<typeof WireProfileSchema>

const ReasoningFormatTypeSchema = z.enum([
  'openai-chat',
  'openai-responses',
  'anthropic',
  'gemini',
  'ollama',
  'none',
])
export type ReasoningFormatType = z.infer<typeof ReasoningFormatTypeSchema>

export const ReasoningFormatSchema = z.object({
  type: ReasoningFormatTypeSchema,
  wire: WireProfileSchema.optional(),
  /** Pattern for the ids of models that accept it, where the service refuses it for others. */
  models: z.string().optional(),
})
export type ReasoningFormat = z.infer<typeof ReasoningFormatSchema>

/** Exceptions of one provider's endpoint from what a model and its format specify. */
export const ProviderModelReasoningContractSchema = z
  .object({ support: ReasoningSupportSchema.optional(), wire: WireProfileSchema.optional() })
  .refine((contract) => contract.support || contract.wire, {
    error: 'provider-model reasoning contract must declare support or wire',
  })
export type ReasoningContract = z.infer<typeof ProviderModelReasoningContractSchema>

export interface ReasoningProfile {
  format: ReasoningFormatType
  support?: ReasoningSupport
  wire: WireProfile
}
