import { readFileSync } from 'node:fs'

import {
  deriveLegacyReasoningFields,
  normalizeModelId,
  type ReasoningSupport,
  type WireProfile,
} from '@shared/data/model'

import type { ModelPreset, ProviderModelOverride, ProviderPreset } from './presets'
import { SpellingIndex } from './SpellingIndex'

interface RegistryFiles {
  providers: string
  models: string
  providerModels: string
}

/**
 * Reads the shipped presets, each file on its first use, and finds a model by any id that a provider may list
 * it under. It answers the same record for the same id for the life of the process.
 *
 * The files are checked against their schemas by the tests and not here: that would take longer than a frame.
 */
export class RegistryLoader {
  private readonly providers = once(() => readProviders(this.files.providers))
  private readonly overrides = once(() => readOverrides(this.files.providerModels, this.providers().wires))
  private readonly overridesByProvider = once(() => groupOverrides(this.overrides()))
  private readonly models = once(() => readModels(this.files.models))
  private readonly modelIndex = once(() => indexModels(this.models(), this.overrides()))
  private readonly places = once(() => new Map(this.models().map(({ id }, place) => [id, place])))

  constructor(private readonly files: RegistryFiles) {}

  loadProviders(): readonly ProviderPreset[] {
    return this.providers().list
  }

  findProvider(id: string): ProviderPreset | undefined {
    return this.providers().byId.get(id)
  }

  loadProviderModels(): readonly ProviderModelOverride[] {
    return this.overrides()
  }

  getOverridesForProvider(presetProviderId: string): readonly ProviderModelOverride[] {
    return this.overridesByProvider().get(presetProviderId)?.list ?? []
  }

  findModel(modelId: string): ModelPreset | undefined {
    return this.modelIndex().find(modelId)
  }

  /** Where the model stands in the registry, which names the newest of each maker first. */
  findPlace(presetModelId: string | undefined): number {
    return this.places().get(presetModelId ?? '') ?? this.places().size
  }

  /** Not when the model is only a relative of the preset, such as another size: that one's name would mislead. */
  isNamedBy(preset: ModelPreset, modelId: string): boolean {
    const baseName = (id: string) => normalizeModelId(id, { keepParameterSize: true })
    return this.modelIndex().findExact(modelId)?.id === preset.id || baseName(modelId) === baseName(preset.id)
  }

  findOverride(presetProviderId: string, modelId: string): ProviderModelOverride | undefined {
    const index = this.overridesByProvider().get(presetProviderId)?.index
    const override = index?.find(modelId)
    if (!override || index!.findExact(modelId)) return override
    // An old "mistral-large-2411" can less than the "mistral-large-latest" that the provider has a word for.
    const own = this.modelIndex().findExact(modelId)
    return own && own.id !== override.modelId ? undefined : override
  }
}

// ---- finding by any spelling --------------------------------------------------------------------------

/** What one provider calls a model, another may call it too. */
function indexModels(models: readonly ModelPreset[], overrides: readonly ProviderModelOverride[]) {
  const byId = new Map(models.map((model) => [model.id, model]))
  const aliases = overrides.flatMap(({ modelId, apiModelId, modelVariants = [] }) => {
    const model = byId.get(modelId)
    return model ? [apiModelId ?? modelId, ...modelVariants].map((id) => [id, model] as const) : []
  })
  return new SpellingIndex([...byId, ...aliases], true)
}

interface OverridesOfProvider {
  list: readonly ProviderModelOverride[]
  index: SpellingIndex<ProviderModelOverride>
}

function groupOverrides(list: readonly ProviderModelOverride[]): Map<string, OverridesOfProvider> {
  const byProvider = Map.groupBy(list, (override) => override.providerId)
  return new Map(
    [...byProvider].map(([providerId, overrides]) => {
      // The id that the provider itself uses goes before one that only resembles it.
      const own = overrides.map((override) => [override.apiModelId ?? override.modelId, override] as const)
      const others = overrides.flatMap((override) =>
        [override.modelId, ...(override.modelVariants ?? [])].map((id) => [id, override] as const),
      )
      return [providerId, { list: overrides, index: new SpellingIndex([...own, ...others]) }]
    }),
  )
}

// ---- reading ------------------------------------------------------------------------------------------

type Wires = Record<string, WireProfile>

/** Endpoints and contracts may name a wire profile that several of them share. */
function nameToWire(holder: { wire?: WireProfile | string } | undefined, wires: Wires): void {
  if (typeof holder?.wire !== 'string') return
  if (!Object.hasOwn(wires, holder.wire)) throw new Error(`Unknown wire profile "${holder.wire}"`)
  holder.wire = wires[holder.wire]
}

function readProviders(file: string) {
  const { wires, providers: list } = readJson<{ wires: Wires; providers: ProviderPreset[] }>(file)
  for (const { endpointConfigs = {} } of list) {
    for (const { reasoningFormat } of Object.values(endpointConfigs)) nameToWire(reasoningFormat, wires)
  }
  return { wires, list, byId: new Map(list.map((provider) => [provider.id, provider])) }
}

function readModels(file: string): ModelPreset[] {
  const { models } = readJson<{ models: ModelPreset[] }>(file)
  for (const model of models) if (model.reasoning) model.reasoning = complete(model.reasoning)
  return models
}

function readOverrides(file: string, wires: Wires): ProviderModelOverride[] {
  const { overrides } = readJson<{ overrides: ProviderModelOverride[] }>(file)
  for (const { reasoningContracts = {} } of overrides) {
    for (const contract of Object.values(reasoningContracts)) {
      nameToWire(contract, wires)
      if (contract.support) contract.support = complete(contract.support)
    }
  }
  return overrides
}

/** The files name controls only; the flat fields follow from them. */
const complete = (reasoning: ReasoningSupport): ReasoningSupport => ({
  ...deriveLegacyReasoningFields(reasoning.controls ?? []),
  ...reasoning,
})

const readJson = <Content>(file: string) => JSON.parse(readFileSync(file, 'utf8')) as Content

function once<Value>(make: () => Value): () => Value {
  let made: { value: Value } | undefined
  return () => (made ??= { value: make() }).value
}
