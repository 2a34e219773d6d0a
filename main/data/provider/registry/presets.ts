import { z } from 'zod'

import {
  EndpointTypeSchema,
  ImageGenerationSupportSchema,
  ModalitySchema,
  ModelCapabilitySchema,
  ModelPricingSchema,
  ParameterSupportSchema,
  ProviderModelReasoningContractSchema,
  ReasoningEndpointTypeSchema,
  ReasoningFormatSchema,
  ReasoningSupportSchema,
} from '@shared/data/model'
import { ApiFeaturesSchema, EndpointConfigSchema, ProviderDisplayMetadataSchema } from '@shared/data/provider'

/**
 * What the application knows of providers and models before anyone configures them. The files are shipped and
 * never written: resources/provider-registry/.
 */

const websites = ProviderDisplayMetadataSchema.shape.websites

export const ProviderPresetSchema = ProviderDisplayMetadataSchema.omit({ websites: true }).extend({
  id: z.string().min(1),
  name: z.string().min(1),
  presetProviderId: z.string().optional(),
  defaultChatEndpoint: EndpointTypeSchema.optional(),
  endpointConfigs: z
    .partialRecord(
      EndpointTypeSchema,
      EndpointConfigSchema.extend({ reasoningFormat: ReasoningFormatSchema.optional() }),
    )
    .optional(),
  metadata: z.object({ website: websites }).optional(),
  apiFeatures: ApiFeaturesSchema.partial().optional(),
})
export type ProviderPreset = z.infer<typeof ProviderPresetSchema>

const limits = {
  contextWindow: z.number().int().positive().optional(),
  maxInputTokens: z.number().int().positive().optional(),
  maxOutputTokens: z.number().int().positive().optional(),
}

export const ModelPresetSchema = z.object({
  id: z.string().min(1),
  name: z.string().optional(),
  description: z.string().optional(),
  family: z.string().optional(),
  ownedBy: z.string().optional(),
  capabilities: z.array(ModelCapabilitySchema),
  inputModalities: z.array(ModalitySchema).optional(),
  outputModalities: z.array(ModalitySchema).optional(),
  ...limits,
  pricing: ModelPricingSchema.partial().optional(),
  parameterSupport: ParameterSupportSchema.optional(),
  reasoning: ReasoningSupportSchema.optional(),
  imageGeneration: ImageGenerationSupportSchema.optional(),
})
export type ModelPreset = z.infer<typeof ModelPresetSchema>

const capabilityList = z.array(ModelCapabilitySchema).optional()
const CapabilityOverrideSchema = z.object({
  add: capabilityList,
  remove: capabilityList,
  force: capabilityList,
})
export type CapabilityOverride = z.infer<typeof CapabilityOverrideSchema>

/** How one provider serves a model, where that differs from the model's preset. */
export const ProviderModelOverrideSchema = z.object({
  providerId: z.string().min(1),
  modelId: z.string().min(1),
  apiModelId: z.string().optional(),
  modelVariants: z.array(z.string().min(1)).optional(),
  capabilities: CapabilityOverrideSchema.optional(),
  limits: z.object(limits).optional(),
  pricing: ModelPricingSchema.partial().optional(),
  reasoningContracts: z
    .partialRecord(ReasoningEndpointTypeSchema, ProviderModelReasoningContractSchema)
    .optional(),
  supportsFastMode: z.boolean().optional(),
  parameterSupport: ParameterSupportSchema.optional(),
  endpointTypes: z.array(EndpointTypeSchema).optional(),
  inputModalities: z.array(ModalitySchema).optional(),
  outputModalities: z.array(ModalitySchema).optional(),
  name: z.string().optional(),
  ownedBy: z.string().optional(),
  description: z.string().optional(),
  family: z.string().optional(),
  imageGeneration: ImageGenerationSupportSchema.optional(),
  /** The provider withdrew the model. */
  disabled: z.boolean().optional(),
  replaceWith: z.string().optional(),
  reason: z.string().optional(),
})
export type ProviderModelOverride = z.infer<typeof ProviderModelOverrideSchema>
