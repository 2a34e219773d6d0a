import { isDataApiNotFoundError } from '@shared/data/api/errors'
import {
  createUniqueModelId,
  deriveLegacyReasoningFields,
  deriveResolvedModelName,
  traitsOf,
  type EndpointType,
  type ImageGenerationSupport,
  inferReasoningControls,
  inferReasoningMembership,
  isUsableModelId,
  mergeReasoningSupport,
  type Model,
  type ReasoningContract,
  type ReasoningProfile,
  type ReasoningSupport,
  resolveReasoningEndpointType,
  resolveReasoningProfileFromRegistry,
  wireDialectOf,
} from '@shared/data/model'
import type { EndpointConfig, EndpointConfigs, Provider } from '@shared/data/provider'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { getDataService, registerDataService } from '../registry'
import { createCustomModel, mergePresetModel, synthesizePresetFromOverride } from './registry/mergePresets'
import type { ModelPreset, ProviderModelOverride, ProviderPreset } from './registry/presets'
import { RegistryLoader } from './registry/RegistryLoader'

const logger = loggerService.withContext('DataApi:ProviderRegistryService')

/** What of a provider decides how its models are described. A null preset id means: follows no preset. */
interface ProviderContext {
  id: string
  presetProviderId?: string | null
  defaultChatEndpoint?: EndpointType
}

/** Ids come from outside, so what is remembered of them has an end. */
const MAX_LOOKUPS = 20_000

export type ProviderContexts = Map<string, ProviderContext>

export interface RegistryModelData {
  presetModel?: ModelPreset
  registryOverride?: ProviderModelOverride
  reasoningProfile: ReasoningProfile
}

/**
 * The one reader of the shipped presets: which preset stands behind a provider, what a model is there, and how
 * its thinking is controlled. It writes nothing.
 */
export class ProviderRegistryService {
  /** By preset and chat endpoint, then by model id: lists ask for the same models again and again. */
  private readonly lookups = new Map<string, Map<string, RegistryModelData>>()

  constructor(private loader?: RegistryLoader) {}

  getLoader(): RegistryLoader {
    const folder = () => application.getPath('feature.provider_registry.data')
    return (this.loader ??= new RegistryLoader({
      providers: `${folder()}/providers.json`,
      models: `${folder()}/models.json`,
      providerModels: `${folder()}/provider-models.json`,
    }))
  }

  isRegistryProvider(providerId: string): boolean {
    return this.getLoader().findProvider(providerId) !== undefined
  }

  // ---- providers --------------------------------------------------------------------------------------

  /**
   * A provider that bears a preset's id follows that one, whatever it names. `presetProviderId` null means no
   * preset at all; when it is absent, the stored provider may know.
   */
  resolveProviderPreset(
    providerId: string,
    presetProviderId?: string | null,
    lookUpStored = true,
  ): ProviderPreset | null {
    if (presetProviderId === null) return null
    const loader = this.getLoader()
    const own = loader.findProvider(providerId)
    if (own) return own
    const presetId =
      presetProviderId ?? (lookUpStored ? this.findStoredProvider(providerId)?.presetProviderId : undefined)
    return (presetId && loader.findProvider(presetId)) || null
  }

  getProviderDisplayMetadata(providerId: string, presetProviderId?: string | null) {
    try {
      const preset = this.resolveProviderPreset(providerId, presetProviderId, false)
      if (!preset) return {}
      const { description, modelListSource, authMethods, authOptional, serverTools } = preset
      const { reportedCostCurrency, fastMode, apiFeatures, defaultChatEndpoint } = preset
      return {
        description,
        websites: preset.metadata?.website,
        modelListSource,
        authMethods,
        authOptional,
        serverTools,
        reportedCostCurrency,
        fastMode,
        apiFeatures,
        defaultChatEndpoint,
      }
    } catch (error) {
      logger.warn('Failed to load provider display metadata', { providerId, presetProviderId, error })
      return {}
    }
  }

  /** The preset's endpoints with what the row changed, and the row's own. */
  mergeEndpointConfigs(
    stored: EndpointConfigs | null,
    providerId: string,
    presetProviderId?: string | null,
    defaultChatEndpoint?: EndpointType,
  ): EndpointConfigs | null {
    try {
      const preset = buildPersistedEndpointConfigs(
        this.resolveProviderPreset(providerId, presetProviderId, false)?.endpointConfigs,
      )
      const types = [...new Set([...keysOf(preset), ...keysOf(stored)])]
      // Pages show its address as that of the service.
      const usual = defaultChatEndpoint ?? types[0]
      const merged: EndpointConfigs = {}
      for (const type of types) {
        const [ofPreset, ofRow] = [preset?.[type], stored?.[type]]
        if (!ofPreset && !ofRow) continue
        const baseUrl = ofRow?.baseUrl || ofPreset?.baseUrl
        const movedUrl =
          !ofRow?.baseUrl && usual && moveAlong(ofPreset, preset?.[usual], stored?.[usual]?.baseUrl)
        merged[type] = {
          ...(baseUrl && { baseUrl }),
          ...(movedUrl && { movedUrl }),
          ...(ofPreset?.modelsApiUrls && { modelsApiUrls: ofPreset.modelsApiUrls }),
          adapterFamily: ofPreset?.adapterFamily ?? ofRow?.adapterFamily ?? traitsOf(type).adapterFamily,
        }
      }
      return Object.keys(merged).length ? merged : null
    } catch (error) {
      logger.warn('Failed to merge registry endpoint configs', { providerId, presetProviderId, error })
      return stored
    }
  }

  getProviderPreset(
    providerId: string,
    fields: readonly string[],
    presetProviderId?: string | null,
  ): { endpointConfigs?: EndpointConfigs | null; models?: Model[] } {
    const preset = this.resolveProviderPreset(providerId, presetProviderId, false)
    return {
      ...(fields.includes('endpointConfigs') && {
        endpointConfigs: buildPersistedEndpointConfigs(preset?.endpointConfigs),
      }),
      ...(fields.includes('models') && {
        models: preset ? this.listProviderPresetModels(providerId, preset) : [],
      }),
    }
  }

  getEffectiveProviderContext(providerId: string): ProviderContext {
    const stored = this.findStoredProvider(providerId)
    if (stored) return this.toProviderContext(stored)
    const preset = this.getLoader().findProvider(providerId)
    return {
      id: providerId,
      presetProviderId: preset?.presetProviderId,
      defaultChatEndpoint: preset?.defaultChatEndpoint,
    }
  }

  toProviderContext(
    stored: Pick<Provider, 'id' | 'defaultChatEndpoint'> & { presetProviderId?: string | null },
  ): ProviderContext {
    const presetProviderId = stored.presetProviderId ?? null
    return {
      id: stored.id,
      presetProviderId,
      defaultChatEndpoint:
        stored.defaultChatEndpoint ??
        this.resolveProviderPreset(stored.id, presetProviderId, false)?.defaultChatEndpoint,
    }
  }

  private findStoredProvider(providerId: string): Provider | undefined {
    try {
      return getDataService('ProviderService').getByProviderId(providerId)
    } catch (error) {
      if (isDataApiNotFoundError(error)) return undefined
      logger.error('Failed to fetch provider for reasoning profile', { providerId, error })
      throw error
    }
  }

  // ---- models -----------------------------------------------------------------------------------------

  /** `contexts` keeps what was read of the providers, so that one batch reads each of them once. */
  lookupModel(
    providerId: string,
    modelId: string,
    contexts: ProviderContexts = new Map(),
  ): RegistryModelData {
    let context = contexts.get(providerId)
    if (!context) contexts.set(providerId, (context = this.getEffectiveProviderContext(providerId)))
    const provider = this.resolveProviderPreset(providerId, context.presetProviderId, false)
    return this.lookUpIn(context, provider, modelId)
  }

  /** What the raw ids of a provider's own list stand for; the newest come first, each before its dated versions. */
  resolveModels(providerId: string, rawIds: readonly string[]): Model[] {
    const context = this.getEffectiveProviderContext(providerId)
    const provider = this.resolveProviderPreset(providerId, context.presetProviderId, false)
    const models: Model[] = []
    for (const rawId of new Set(rawIds)) {
      // One odd id must not cost the others.
      if (!isUsableModelId(rawId)) continue
      const { presetModel, registryOverride, reasoningProfile } = this.lookUpIn(context, provider, rawId)
      const { wire, support } = reasoningProfile
      if (!presetModel) {
        models.push({ ...createCustomModel(providerId, rawId, wire), name: deriveResolvedModelName(rawId) })
        continue
      }
      const merged = mergePresetModel(presetModel, registryOverride, providerId, wire, support)
      const isNamed = registryOverride !== undefined || this.getLoader().isNamedBy(presetModel, rawId)
      models.push({
        ...merged,
        id: createUniqueModelId(providerId, rawId),
        apiModelId: rawId,
        presetModelId: presetModel.id,
        name: deriveResolvedModelName(rawId, isNamed ? merged.name : null, merged.apiModelId),
      })
    }
    const placeOf = ({ presetModelId }: Model) => this.getLoader().findPlace(presetModelId)
    return models.toSorted(
      (a, b) => placeOf(a) - placeOf(b) || (a.presetModelId ? a.apiModelId.length - b.apiModelId.length : 0),
    )
  }

  /** The models that a preset provider is known to serve, or with `disabled` those that it withdrew. */
  listProviderPresetModels(providerId: string, preset: ProviderPreset, disabled = false): Model[] {
    const context = {
      id: providerId,
      presetProviderId: preset.id,
      defaultChatEndpoint: preset.defaultChatEndpoint,
    }
    return this.getLoader()
      .getOverridesForProvider(preset.id)
      .filter((override) => (override.disabled ?? false) === disabled)
      .map((override) => this.toCatalogueModel(providerId, context, preset, override))
  }

  /** The catalogue of one provider, or of the whole registry. */
  listProviderRegistryModels({
    providerId,
    presetProviderId,
    disabled = false,
  }: { providerId?: string; presetProviderId?: string | null; disabled?: boolean } = {}): Model[] {
    if (providerId !== undefined) {
      const preset = this.resolveProviderPreset(providerId, presetProviderId, presetProviderId === undefined)
      return preset ? this.listProviderPresetModels(providerId, preset, disabled) : []
    }
    const loader = this.getLoader()
    return loader
      .loadProviderModels()
      .filter((override) => (override.disabled ?? false) === disabled)
      .map((override) => {
        const provider = loader.findProvider(override.providerId) ?? null
        const context = {
          id: override.providerId,
          presetProviderId: provider?.presetProviderId,
          defaultChatEndpoint: provider?.defaultChatEndpoint,
        }
        return this.toCatalogueModel(override.providerId, context, provider, override)
      })
  }

  getImageGenerationSupport(providerId: string, modelId: string): ImageGenerationSupport | undefined {
    const { presetModel, registryOverride } = this.lookupModel(providerId, modelId)
    return registryOverride?.imageGeneration ?? presetModel?.imageGeneration
  }

  private toCatalogueModel(
    providerId: string,
    context: ProviderContext,
    provider: ProviderPreset | null,
    override: ProviderModelOverride,
  ): Model {
    const preset = this.getLoader().findModel(override.modelId) ?? synthesizePresetFromOverride(override)
    const apiModelId = override.apiModelId ?? override.modelId
    const { wire, support } = resolveProfile(context, provider, preset, override, apiModelId)
    return {
      ...mergePresetModel(preset, override, providerId, wire, support),
      id: createUniqueModelId(providerId, apiModelId),
      apiModelId,
      presetModelId: preset.id,
    }
  }

  private lookUpIn(
    context: ProviderContext,
    provider: ProviderPreset | null,
    modelId: string,
  ): RegistryModelData {
    const place = `${provider?.id}|${context.defaultChatEndpoint}`
    let known = this.lookups.get(place)
    if (!known || known.size >= MAX_LOOKUPS) this.lookups.set(place, (known = new Map()))
    let data = known.get(modelId)
    if (!data) known.set(modelId, (data = this.findModelData(context, provider, modelId)))
    return data
  }

  private findModelData(
    context: ProviderContext,
    provider: ProviderPreset | null,
    modelId: string,
  ): RegistryModelData {
    const loader = this.getLoader()
    const registryOverride = provider ? loader.findOverride(provider.id, modelId) : undefined
    const presetModel =
      loader.findModel(registryOverride?.modelId ?? modelId) ??
      (registryOverride && synthesizePresetFromOverride(registryOverride))
    return {
      presetModel,
      registryOverride,
      reasoningProfile: resolveProfile(context, provider, presetModel, registryOverride, modelId),
    }
  }

  // ---- reasoning --------------------------------------------------------------------------------------

  resolveProfileForModelData(
    context: ProviderContext,
    preset: ModelPreset | undefined,
    override: ProviderModelOverride | undefined,
    modelId: string,
  ): ReasoningProfile {
    const provider = this.resolveProviderPreset(context.id, context.presetProviderId, false)
    return resolveProfile(context, provider, preset, override, modelId)
  }

  resolveRegistryModelProfile(
    providerId: string,
    preset: ModelPreset,
    override?: ProviderModelOverride,
    defaultChatEndpoint?: EndpointType,
  ): ReasoningProfile {
    const provider = this.getLoader().findProvider(providerId)
    const context = {
      id: providerId,
      presetProviderId: provider?.presetProviderId,
      defaultChatEndpoint: defaultChatEndpoint ?? provider?.defaultChatEndpoint,
    }
    return this.resolveProfileForModelData(context, preset, override, override?.apiModelId ?? preset.id)
  }

  /** How a configured model's thinking is told to the endpoint that will serve it. */
  resolveReasoningProfile(
    provider: Pick<Provider, 'id' | 'presetProviderId' | 'defaultChatEndpoint'>,
    model: Pick<Model, 'apiModelId' | 'presetModelId' | 'endpointTypes' | 'reasoning'>,
    endpointType?: EndpointType,
  ): ReasoningProfile {
    const loader = this.getLoader()
    const chosen =
      endpointType ?? resolveReasoningEndpointType(model.endpointTypes, provider.defaultChatEndpoint)
    const formats = this.resolveProviderPreset(provider.id, provider.presetProviderId ?? null, false)

    const providerIds = distinct([provider.id, formats?.id, provider.presetProviderId])
    const modelIds = distinct([model.apiModelId, model.presetModelId])
    const withContract = providerIds
      .flatMap((providerId) => modelIds.map((modelId) => loader.findOverride(providerId, modelId)))
      .find((override) => contractOf(override, chosen))
    const contract = contractOf(withContract, chosen)

    const presetId = withContract?.modelId ?? model.presetModelId
    const preset = presetId ? loader.findModel(presetId) : undefined
    const support = mergeReasoningSupport(preset?.reasoning ?? model.reasoning, contract?.support)
    const profile = resolveReasoningProfileFromRegistry({
      endpointType: chosen,
      reasoningFormat: chosen && formats?.endpointConfigs?.[chosen]?.reasoningFormat,
      contract,
      wireDialect: wireDialectOf(support) ?? wireDialectOf(loader.findModel(model.apiModelId)?.reasoning),
      modelId: model.apiModelId,
    })
    return { ...profile, support }
  }
}

export const providerRegistryService = new ProviderRegistryService()
registerDataService('ProviderRegistryService', providerRegistryService)

function resolveProfile(
  context: ProviderContext,
  provider: ProviderPreset | null,
  preset: ModelPreset | undefined,
  override: ProviderModelOverride | undefined,
  modelId: string,
): ReasoningProfile {
  const endpointType = resolveReasoningEndpointType(
    override?.endpointTypes,
    context.defaultChatEndpoint ?? provider?.defaultChatEndpoint,
  )
  const contract = contractOf(override, endpointType)
  let support = mergeReasoningSupport(preset?.reasoning, contract?.support)
  if (!support && inferReasoningMembership(modelId)) support = inferSupport(modelId)
  const profile = resolveReasoningProfileFromRegistry({
    endpointType,
    reasoningFormat: endpointType && provider?.endpointConfigs?.[endpointType]?.reasoningFormat,
    contract,
    wireDialect: wireDialectOf(support),
    modelId,
  })
  return { ...profile, support }
}

function inferSupport(modelId: string): ReasoningSupport {
  const controls = inferReasoningControls(modelId)
  return controls ? { controls, ...deriveLegacyReasoningFields(controls) } : {}
}

function contractOf(override: ProviderModelOverride | undefined, endpointType: EndpointType | undefined) {
  const contracts: Partial<Record<EndpointType, ReasoningContract>> | undefined = override?.reasoningContracts
  return endpointType && contracts?.[endpointType]
}

/** What of a preset's endpoints is the provider's configuration; how thinking is told is not. */
function buildPersistedEndpointConfigs(
  configs: ProviderPreset['endpointConfigs'] | null,
): EndpointConfigs | null {
  const persisted: EndpointConfigs = {}
  for (const type of keysOf(configs)) {
    const { baseUrl, modelsApiUrls, adapterFamily } = configs![type]!
    const config: EndpointConfig = {
      ...(baseUrl && { baseUrl }),
      ...(modelsApiUrls && Object.keys(modelsApiUrls).length && { modelsApiUrls }),
      ...(adapterFamily && { adapterFamily }),
    }
    if (Object.keys(config).length) persisted[type] = config
  }
  return Object.keys(persisted).length ? persisted : null
}

/**
 * People enter one address for a service. When they have moved its usual endpoint, the others must not stay behind: the
 * service itself would get a key that is meant for somebody else.
 */
function moveAlong(
  { baseUrl: own }: EndpointConfig = {},
  { baseUrl: usual }: EndpointConfig = {},
  moved: string | undefined,
): string | undefined {
  if (!own || !moved || own === usual) return own && moved
  const url = URL.parse(moved)
  if (!url) return moved
  return new URL(new URL(own).pathname, url).href
}

const keysOf = (configs: object | null | undefined) => Object.keys(configs ?? {}) as EndpointType[]

const distinct = (ids: readonly (string | null | undefined)[]) => [
  ...new Set(ids.filter((id): id is string => !!id)),
]
