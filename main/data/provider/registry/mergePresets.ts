import {
  createUniqueModelId,
  CURRENCY,
  inferCustomModelReasoning,
  inferReasoningOwnedBy,
  type Model,
  type ModelCapability,
  type ModelPricing,
  projectRuntimeReasoning,
  type ReasoningSupport,
  type WireProfile,
} from '@shared/data/model'

import type { CapabilityOverride, ModelPreset, ProviderModelOverride } from './presets'

/** Model records out of presets: what the model is, corrected by how a provider serves it. */

export function mergePresetModel(
  preset: ModelPreset,
  override: ProviderModelOverride | undefined,
  providerId: string,
  wire?: WireProfile,
  reasoningSupport?: ReasoningSupport,
): Model {
  const { replaceWith, capabilities, ...merged } = applyPresetAndOverride(preset, override)
  const support = reasoningSupport ?? preset.reasoning
  const ownedBy = override?.ownedBy ?? preset.ownedBy
  return {
    ...merged,
    id: createUniqueModelId(providerId, preset.id),
    providerId,
    apiModelId: override?.apiModelId ?? preset.id,
    family: preset.family,
    ownedBy,
    capabilities: reasoningSupport ? union(capabilities, ['reasoning']) : capabilities,
    supportsStreaming: true,
    supportsFastMode: override?.supportsFastMode || undefined,
    reasoning: support && projectRuntimeReasoning(support, wire),
    isEnabled: !override?.disabled,
    isHidden: false,
    replaceWith: replaceWith === undefined ? undefined : createUniqueModelId(providerId, replaceWith),
  }
}

export function applyPresetAndOverride(preset: ModelPreset, override?: ProviderModelOverride) {
  return {
    name: override?.name ?? preset.name ?? preset.id,
    description: preset.description,
    capabilities: applyCapabilityOverride(preset.capabilities, override?.capabilities),
    inputModalities: filled(override?.inputModalities) ?? filled(preset.inputModalities),
    outputModalities: filled(override?.outputModalities) ?? filled(preset.outputModalities),
    endpointTypes: filled(override?.endpointTypes),
    contextWindow: override?.limits?.contextWindow ?? preset.contextWindow,
    maxInputTokens: override?.limits?.maxInputTokens ?? preset.maxInputTokens,
    maxOutputTokens: override?.limits?.maxOutputTokens ?? preset.maxOutputTokens,
    parameterSupport: (preset.parameterSupport || override?.parameterSupport) && {
      ...preset.parameterSupport,
      ...override?.parameterSupport,
    },
    pricing: completePricing({ ...preset.pricing, ...override?.pricing }),
    replaceWith: override?.replaceWith,
  }
}

export function applyCapabilityOverride(
  base: readonly ModelCapability[],
  { add = [], remove = [], force = [] }: CapabilityOverride = {},
): ModelCapability[] {
  if (force.length) return [...force]
  return union(base, add).filter((capability) => !remove.includes(capability))
}

/** Prices without both directions can't price a call. */
function completePricing(pricing: Partial<ModelPricing>): ModelPricing | undefined {
  const { input, output } = pricing
  if (!input || !output) return undefined
  const tier = ({ perMillionTokens, currency }: Partial<ModelPricing['input']>) => ({
    perMillionTokens: perMillionTokens ?? null,
    currency: currency ?? CURRENCY.USD,
  })
  return {
    input: tier(input),
    output: tier(output),
    ...(pricing.cacheRead && { cacheRead: tier(pricing.cacheRead) }),
    ...(pricing.cacheWrite && { cacheWrite: tier(pricing.cacheWrite) }),
    ...(pricing.perImage && { perImage: pricing.perImage }),
    ...(pricing.perMinute && { perMinute: pricing.perMinute }),
  }
}

/** A provider's own model that no model preset describes. */
export const synthesizePresetFromOverride = (override: ProviderModelOverride): ModelPreset => ({
  id: override.modelId,
  name: override.name ?? override.modelId,
  description: override.description,
  family: override.family,
  ownedBy: override.ownedBy,
  capabilities: override.capabilities?.force ?? override.capabilities?.add ?? [],
  inputModalities: override.inputModalities,
  outputModalities: override.outputModalities,
  pricing: override.pricing,
  parameterSupport: override.parameterSupport,
  imageGeneration: override.imageGeneration,
})

/** A model that the registry doesn't know. */
export const createCustomModel = (providerId: string, modelId: string, wire?: WireProfile): Model => ({
  id: createUniqueModelId(providerId, modelId),
  providerId,
  apiModelId: modelId,
  name: modelId,
  ownedBy: inferReasoningOwnedBy(modelId),
  capabilities: [],
  reasoning: inferCustomModelReasoning(modelId, wire),
  supportsStreaming: true,
  isEnabled: true,
  isHidden: false,
})

const filled = <Item>(list: readonly Item[] | undefined) => (list?.length ? [...list] : undefined)

const union = <Item>(base: readonly Item[], added: readonly Item[]) => [...new Set([...base, ...added])]
