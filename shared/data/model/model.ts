import { withoutAbsent } from '../../utils/withoutAbsent'
import { z } from 'zod'

import { ModalitySchema, ModelCapabilitySchema } from './capability'
import { EndpointTypeSchema } from './endpointType'
import { ImageGenerationSupportSchema } from './imageParams'
import { ModelPricingSchema } from './pricing'
import { RuntimeReasoningSchema } from './reasoning'
import { UniqueModelIdSchema } from './uniqueModelId'

/** Sampling parameters that a model accepts; false for those that it refuses. */
export const ParameterSupportSchema = z.object({
  temperature: z.boolean().optional(),
  topP: z.boolean().optional(),
  topK: z.boolean().optional(),
})
export type ParameterSupport = z.infer<typeof ParameterSupportSchema>

const editableFields = {
  name: z.string().optional(),
  description: z.string().optional(),
  group: z.string().optional(),
  capabilities: z.array(ModelCapabilitySchema).optional(),
  inputModalities: z.array(ModalitySchema).optional(),
  outputModalities: z.array(ModalitySchema).optional(),
  endpointTypes: z.array(EndpointTypeSchema).optional(),
  contextWindow: z.number().int().positive().optional(),
  maxInputTokens: z.number().int().positive().optional(),
  maxOutputTokens: z.number().int().positive().optional(),
  supportsStreaming: z.boolean().optional(),
  parameterSupport: ParameterSupportSchema.optional(),
  pricing: ModelPricingSchema.optional(),
}

/** A configured model: the stored record merged with its preset. */
const ModelSchema = z.object({
  ...editableFields,
  id: UniqueModelIdSchema,
  providerId: z.string(),
  /** The id under which the provider's API knows the model. */
  apiModelId: z.string(),
  /** Absent for a model that no preset describes. */
  presetModelId: z.string().optional(),
  name: z.string(),
  family: z.string().optional(),
  ownedBy: z.string().optional(),
  capabilities: z.array(ModelCapabilitySchema),
  supportsStreaming: z.boolean(),
  reasoning: RuntimeReasoningSchema.optional(),
  supportsFastMode: z.boolean().optional(),
  imageGeneration: ImageGenerationSupportSchema.optional(),
  isEnabled: z.boolean(),
  isHidden: z.boolean(),
  isDeprecated: z.boolean().optional(),
  notes: z.string().optional(),
  replaceWith: UniqueModelIdSchema.optional(),
})
export type Model = z.infer<typeof ModelSchema>

/** Token limits of a model. */
export type TokenLimits = Pick<Model, 'contextWindow' | 'maxInputTokens' | 'maxOutputTokens'>

/** Only the limits that are known, so that they can be merged over others. */
export const tokenLimitsOf = ({ contextWindow, maxInputTokens, maxOutputTokens }: TokenLimits): TokenLimits =>
  withoutAbsent({ contextWindow, maxInputTokens, maxOutputTokens })

/** Longest prompt in tokens: some models accept less than their context window. */
export function resolveInputWindow({ contextWindow, maxInputTokens }: TokenLimits): number | undefined {
  return contextWindow && maxInputTokens
    ? Math.min(contextWindow, maxInputTokens)
    : contextWindow || maxInputTokens
}

export const CreateModelSchema = z.strictObject({
  providerId: z.string().min(1),
  modelId: z.string().min(1),
  presetModelId: z.string().optional(),
  ...editableFields,
})
export type CreateModelDto = z.infer<typeof CreateModelSchema>

export const UpdateModelSchema = z.strictObject({
  ...editableFields,
  // Null restores the shipped value, if there is one.
  contextWindow: editableFields.contextWindow.nullable(),
  maxInputTokens: editableFields.maxInputTokens.nullable(),
  maxOutputTokens: editableFields.maxOutputTokens.nullable(),
  pricing: editableFields.pricing.nullable(),
  isEnabled: z.boolean().optional(),
  isHidden: z.boolean().optional(),
  isDeprecated: z.boolean().optional(),
  notes: z.string().optional(),
})
export type UpdateModelDto = z.infer<typeof UpdateModelSchema>

/** Most items in one request to the data API. */
export const MODELS_CREATE_MAX_ITEMS = 500
export const MODELS_BULK_UPDATE_MAX_ITEMS = 1000
export const MODELS_DELETE_MAX_IDS = 1000
export const MODELS_RECONCILE_MAX_ITEMS = 5000

/** Reasons in the details of a refused deletion; pages tell the cases apart by them. */
export const MODEL_IN_USE_AS_DEFAULT_REASON = 'model is in use as the default model'
export const MODEL_IN_USE_BY_KNOWLEDGE_BASE_REASON = 'model is in use by a knowledge base'
