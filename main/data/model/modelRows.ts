import { isDeepStrictEqual } from 'node:util'

import {
  type CreateModelDto,
  createUniqueModelId,
  CURRENCY,
  inferCustomModelReasoning,
  inferReasoningOwnedBy,
  type Model,
  type ModelPricing,
  projectRuntimeReasoning,
  type ReasoningProfile,
  type RuntimeReasoning,
  RuntimeReasoningSchema,
  type UpdateModelDto,
  type WireProfile,
} from '@shared/data/model'

import { loggerService } from '../../core/logger'
import type { userModelTable } from '../db/schema'
import type { RegistryModelData } from '../provider/ProviderRegistryService'
import { mergePresetModel } from '../provider/registry/mergePresets'

/**
 * Rows of `user_model` and the records they stand for. A row with a preset holds only what the user changed:
 * null means that the preset's value holds, also when the preset changes later.
 */

const logger = loggerService.withContext('DataApi:ModelService')

export type ModelRow = typeof userModelTable.$inferSelect
export type NewModelRow = Omit<typeof userModelTable.$inferInsert, 'orderKey'>

// ---- from rows to records -------------------------------------------------------------------------------

export function rowToModel(row: ModelRow, lookUp: (row: ModelRow) => RegistryModelData): Model {
  return row.presetModelId ? presetRowToModel(row, lookUp) : customRowToModel(row, lookUp)
}

function presetRowToModel(row: ModelRow, lookUp: (row: ModelRow) => RegistryModelData): Model {
  try {
    const data = lookUp(row)
    const baseline = toBaseline(row.providerId, data)
    if (!baseline) return createPresetFallback(row, data.reasoningProfile.wire)
    const imageGeneration = data.registryOverride?.imageGeneration ?? data.presetModel?.imageGeneration
    return { ...baseline, ...storedDeltas(row), imageGeneration, ...storedState(row) }
  } catch (error) {
    logger.warn('Registry enrichment failed; serving preset-backed model with a minimal fallback', {
      id: row.id,
      error,
    })
    return createPresetFallback(row)
  }
}

const baselines = new WeakMap<RegistryModelData, Model>()

/** The model as the registry describes it at this provider. */
export function toBaseline(providerId: string, data: RegistryModelData | undefined): Model | undefined {
  if (!data?.presetModel) return undefined
  const known = baselines.get(data)
  if (known?.providerId === providerId) return known
  const { wire, support } = data.reasoningProfile
  const model = mergePresetModel(data.presetModel, data.registryOverride, providerId, wire, support)
  baselines.set(data, model)
  return model
}

/** The preset is gone from the registry: the row's own columns still make a usable model. */
const createPresetFallback = (row: ModelRow, wire?: WireProfile): Model => ({
  name: row.modelId,
  capabilities: [],
  supportsStreaming: true,
  ownedBy: inferReasoningOwnedBy(row.modelId),
  reasoning: inferCustomModelReasoning(row.modelId, wire),
  ...storedDeltas(row),
  ...storedState(row),
})

function customRowToModel(row: ModelRow, lookUp: (row: ModelRow) => RegistryModelData): Model {
  const model = customRowToRuntimeModel(row)
  try {
    const data = lookUp(row)
    const { presetModel, registryOverride } = data
    return {
      ...model,
      imageGeneration: registryOverride?.imageGeneration ?? presetModel?.imageGeneration,
      supportsFastMode: registryOverride?.supportsFastMode || undefined,
      ownedBy: ownerOf(row, data),
      reasoning: presetModel
        ? toBaseline(row.providerId, data)?.reasoning
        : customReasoning(model, data.reasoningProfile),
    }
  } catch (error) {
    logger.warn('Registry enrichment failed; serving model without registry metadata', { id: row.id, error })
    return model
  }
}

/** The profile already says whether the id tells of thinking; only a user's own word needs another look. */
function customReasoning(model: Model, { support, wire }: ReasoningProfile): RuntimeReasoning | undefined {
  if (model.reasoning?.controls?.length) return projectRuntimeReasoning(model.reasoning, wire)
  if (support) return support.controls && projectRuntimeReasoning(support, wire)
  if (!model.capabilities.includes('reasoning')) return undefined
  return inferCustomModelReasoning(model.apiModelId, wire, { declaredReasoning: true })
}

const owners = new WeakMap<RegistryModelData, { ownedBy?: string }>()

function ownerOf(row: ModelRow, data: RegistryModelData): string | undefined {
  let owner = owners.get(data)
  if (!owner) {
    const ownedBy =
      data.registryOverride?.ownedBy ?? data.presetModel?.ownedBy ?? inferReasoningOwnedBy(row.modelId)
    owners.set(data, (owner = { ownedBy }))
  }
  return owner.ownedBy
}

function customRowToRuntimeModel(row: ModelRow): Model {
  const { name, capabilities, supportsStreaming } = row
  if (name === null || capabilities === null || supportsStreaming === null) {
    throw new Error(`Custom model "${row.id}" lacks its name, capabilities or streaming flag`)
  }
  return {
    ...storedDeltas(row),
    name,
    capabilities,
    supportsStreaming,
    reasoning: row.reasoning ? RuntimeReasoningSchema.parse(row.reasoning) : undefined,
    ...storedState(row),
  }
}

/** Only the fields that are set, so that they can be laid over a baseline. */
function storedDeltas(row: ModelRow): Partial<Model> {
  const deltas: Partial<Model> = {}
  if (row.name !== null) deltas.name = row.name
  if (row.description !== null) deltas.description = row.description
  if (row.group !== null) deltas.group = row.group
  if (row.capabilities !== null) deltas.capabilities = row.capabilities
  if (row.inputModalities !== null) deltas.inputModalities = row.inputModalities
  if (row.outputModalities !== null) deltas.outputModalities = row.outputModalities
  if (row.endpointTypes !== null) deltas.endpointTypes = row.endpointTypes
  if (row.contextWindow !== null) deltas.contextWindow = row.contextWindow
  if (row.maxInputTokens !== null) deltas.maxInputTokens = row.maxInputTokens
  if (row.maxOutputTokens !== null) deltas.maxOutputTokens = row.maxOutputTokens
  if (row.supportsStreaming !== null) deltas.supportsStreaming = row.supportsStreaming
  if (row.parameters !== null) deltas.parameterSupport = row.parameters
  if (row.pricing !== null) deltas.pricing = row.pricing
  return deltas
}

/** What the row alone decides. */
const storedState = (row: ModelRow) => ({
  id: row.id,
  providerId: row.providerId,
  apiModelId: row.modelId,
  presetModelId: row.presetModelId ?? undefined,
  isEnabled: row.isEnabled,
  isHidden: row.isHidden,
  isDeprecated: row.isDeprecated,
  notes: row.notes ?? undefined,
})

// ---- from requests to rows ------------------------------------------------------------------------------

/** Request fields to columns; every other field bears the column's name. */
const PRESET_DELTA_FIELDS = [
  'name',
  'description',
  'group',
  'capabilities',
  'inputModalities',
  'outputModalities',
  'endpointTypes',
  'parameterSupport',
  'supportsStreaming',
  'contextWindow',
  'maxInputTokens',
  'maxOutputTokens',
  'pricing',
] as const
type DeltaField = (typeof PRESET_DELTA_FIELDS)[number]
const STATE_FIELDS = ['isEnabled', 'isHidden', 'isDeprecated', 'notes'] as const

const columnOf = (field: DeltaField) => (field === 'parameterSupport' ? 'parameters' : field)

export function buildCreateValues(dto: CreateModelDto, data: RegistryModelData | undefined): NewModelRow {
  const { providerId, modelId } = dto
  const row = { id: createUniqueModelId(providerId, modelId), providerId, modelId }
  const baseline = toBaseline(providerId, data)
  if (baseline) return { ...row, presetModelId: data!.presetModel!.id, ...toColumns(dto, baseline) }

  const capabilities = dto.capabilities ?? []
  return {
    ...row,
    presetModelId: null,
    ...toColumns(dto),
    name: dto.name ?? modelId,
    capabilities,
    supportsStreaming: dto.supportsStreaming ?? true,
    reasoning: inferCustomModelReasoning(modelId, data?.reasoningProfile.wire, {
      declaredReasoning: capabilities.includes('reasoning'),
    }),
  }
}

/** `getBaseline` is asked only when the preset matters for the patch. */
export function buildUpdates(
  row: ModelRow,
  patch: UpdateModelDto,
  getBaseline: () => Model | undefined,
): Partial<NewModelRow> {
  const touchesPreset = row.presetModelId && PRESET_DELTA_FIELDS.some((field) => patch[field] !== undefined)
  const updates: Partial<NewModelRow> = toColumns(patch, touchesPreset ? getBaseline() : undefined)
  for (const field of STATE_FIELDS) {
    if (patch[field] !== undefined) Object.assign(updates, { [field]: patch[field] })
  }
  return updates
}

/** A value that the preset has too is stored as null, so that the model follows the preset again. */
function toColumns(dto: Pick<UpdateModelDto, DeltaField>, baseline?: Model): Partial<NewModelRow> {
  const columns: Record<string, unknown> = {}
  for (const field of PRESET_DELTA_FIELDS) {
    const value = dto[field]
    if (value === undefined) continue
    const isBaseline = baseline && value !== null && matchesBaseline(field, value, baseline[field])
    columns[columnOf(field)] = isBaseline ? null : value
  }
  return columns
}

function matchesBaseline(field: DeltaField, value: unknown, baseline: unknown): boolean {
  if (field === 'pricing') return samePricing(value as ModelPricing, baseline as ModelPricing | undefined)
  if (baseline === undefined) return value === '' || (Array.isArray(value) && !value.length)
  // The first endpoint decides; the other lists are sets.
  if (Array.isArray(value) && Array.isArray(baseline) && field !== 'endpointTypes') {
    return isDeepStrictEqual(new Set<unknown>(value), new Set<unknown>(baseline))
  }
  return isDeepStrictEqual(value, baseline)
}

/** Forms show unknown prices as 0 and hand them back so. */
function samePricing(value: ModelPricing, baseline: ModelPricing | undefined): boolean {
  if (!baseline) return isEmptyPricingEcho(value)
  return isDeepStrictEqual(normalizePricingForComparison(value), normalizePricingForComparison(baseline))
}

function isEmptyPricingEcho({ input, output, ...others }: ModelPricing): boolean {
  return !input.perMillionTokens && !output.perMillionTokens && !Object.values(others).some(Boolean)
}

function normalizePricingForComparison(pricing: ModelPricing) {
  const tier = ({ perMillionTokens, currency }: ModelPricing['input']) => ({
    perMillionTokens,
    currency: currency || CURRENCY.USD,
  })
  const { input, output, cacheRead, cacheWrite, perImage, perMinute } = pricing
  return {
    input: tier(input),
    output: tier(output),
    ...(cacheRead && { cacheRead: tier(cacheRead) }),
    ...(cacheWrite && { cacheWrite: tier(cacheWrite) }),
    ...(perImage && { perImage }),
    ...(perMinute && { perMinute }),
  }
}
