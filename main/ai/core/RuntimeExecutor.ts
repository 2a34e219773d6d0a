import type {
  EmbeddingModelV4,
  ImageModelV4,
  LanguageModelV4,
  ProviderV4,
  RerankingModelV4,
} from '@ai-sdk/provider'
import * as sdk from 'ai'

import { extensionRegistry } from '../providers/extensions/core'
import type { ProviderSettings } from '../providers/providerSettings'
import { ImageModelResolutionError } from './errors'
import { PluginEngine } from './PluginEngine'
import type { AiPlugin, CallParams } from './plugins'

/** One call to a service of images, embeddings or rerankings, for whoever keeps account of them. */
export interface ProviderCall {
  modality: 'image' | 'embedding' | 'rerank'
  requestId: string
  providerId: string
  modelId: string
  imageCount?: number
  usage?: { tokens?: number; inputTokens?: number; outputTokens?: number; totalTokens?: number }
  metrics: { timeCompletionMs: number }
  completedAt: number
}

type OnProviderCall = (call: ProviderCall) => void

interface ExecutorConfig {
  providerId: string
  provider: ProviderV4
  providerSettings?: ProviderSettings
  plugins?: readonly AiPlugin[]
  modelResolver?: (modelId: string) => LanguageModelV4
}

/** The parameters of an SDK function, with the model also by its id. */
type Call<Function extends (params: never) => unknown, Model> = Omit<Parameters<Function>[0], 'model'> & {
  model: string | Model
}
type ProviderCallParams<Function extends (params: never) => unknown, Model> = Call<Function, Model> & {
  onProviderCall?: OnProviderCall
}

type TextCall = Call<typeof sdk.generateText, LanguageModelV4>
export type ImageCall = ProviderCallParams<typeof sdk.generateImage, ImageModelV4>
type EmbeddingCall = ProviderCallParams<typeof sdk.embedMany, EmbeddingModelV4>
type RerankCall = ProviderCallParams<typeof sdk.rerank<string>, RerankingModelV4>

/** Calls the models of one provider. It serves one request; make a new one for the next. */
class RuntimeExecutor {
  readonly pluginEngine: PluginEngine
  readonly registry: sdk.ProviderRegistryProvider

  constructor(readonly config: ExecutorConfig) {
    const { providerId, provider, plugins } = config
    this.pluginEngine = new PluginEngine(providerId, plugins)
    this.registry = sdk.createProviderRegistry({ [providerId]: provider })
  }

  static create(
    providerId: string,
    provider: ProviderV4,
    providerSettings?: ProviderSettings,
    plugins?: readonly AiPlugin[],
    modelResolver?: ExecutorConfig['modelResolver'],
  ): RuntimeExecutor {
    return new RuntimeExecutor({ providerId, provider, providerSettings, plugins, modelResolver })
  }

  /** For services that speak as OpenAI does. */
  static createOpenAICompatible(
    provider: ProviderV4,
    providerSettings?: ProviderSettings,
    plugins: readonly AiPlugin[] = [],
  ): RuntimeExecutor {
    return RuntimeExecutor.create('openai-compatible', provider, providerSettings, plugins)
  }

  // ---- calls ------------------------------------------------------------------------------------------

  async streamText(params: Call<typeof sdk.streamText, LanguageModelV4>) {
    this.addResolver(params.model)
    return this.pluginEngine.executeStreamWithPlugins(
      'streamText',
      params as CallParams,
      (model, settings, transforms) =>
        sdk.streamText({
          ...(settings as unknown as Parameters<typeof sdk.streamText>[0]),
          model,
          experimental_transform:
            params.experimental_transform ?? (transforms.length ? transforms : undefined),
        }),
    )
  }

  async generateText(params: TextCall) {
    this.addResolver(params.model)
    return this.pluginEngine.executeWithPlugins('generateText', params as CallParams, (model, settings) =>
      sdk.generateText({ ...(settings as unknown as Parameters<typeof sdk.generateText>[0]), model }),
    )
  }

  async generateImage({ onProviderCall, ...params }: ImageCall): Promise<sdk.GenerateImageResult> {
    if (typeof params.model === 'string') this.pluginEngine.use(this.createResolveImageModelPlugin())
    return this.pluginEngine.executeImageWithPlugins(
      'generateImage',
      params as CallParams,
      (model: ImageModelV4, settings) =>
        sdk.generateImage({
          ...(settings as unknown as Parameters<typeof sdk.generateImage>[0]),
          model: onProviderCall ? reportImages(model, this.reporter('image', onProviderCall)) : model,
        }),
    )
  }

  async embedMany({ model: wanted, onProviderCall, ...params }: EmbeddingCall): Promise<sdk.EmbedManyResult> {
    const model = limitEmbeddings(
      typeof wanted === 'string' ? this.registry.embeddingModel(this.address(wanted)) : wanted,
    )
    return sdk.embedMany({
      ...params,
      model: onProviderCall ? reportEmbeddings(model, this.reporter('embedding', onProviderCall)) : model,
    })
  }

  async rerank({ model: wanted, onProviderCall, ...params }: RerankCall): Promise<sdk.RerankResult<string>> {
    const model = typeof wanted === 'string' ? this.registry.rerankingModel(this.address(wanted)) : wanted
    const report = this.reporter('rerank', onProviderCall)(model.modelId)
    const result = await sdk.rerank({ ...params, model })
    report({})
    return result
  }

  /** Begins to measure a call; what it returns ends it. */
  private reporter =
    (modality: ProviderCall['modality'], onProviderCall?: OnProviderCall) => (modelId: string) => {
      const start = performance.now()
      return (facts: Pick<ProviderCall, 'imageCount' | 'usage'>): void =>
        onProviderCall?.({
          modality,
          requestId: `ai-core:${modality}:${crypto.randomUUID()}`,
          providerId: this.config.providerId,
          modelId,
          ...facts,
          metrics: { timeCompletionMs: Math.max(0, Math.round(performance.now() - start)) },
          completedAt: Date.now(),
        })
    }

  // ---- models -----------------------------------------------------------------------------------------

  async languageModel(modelId: string): Promise<LanguageModelV4> {
    const { provider, modelResolver } = this.config
    const last = lastModels.get(provider)
    if (last?.modelId === modelId) return last.model
    const model = modelResolver?.(modelId) ?? this.registry.languageModel(this.address(modelId))
    lastModels.set(provider, { modelId, model })
    return model
  }

  async resolveModel(model: string | LanguageModelV4): Promise<LanguageModelV4> {
    if (typeof model === 'string') return this.languageModel(model)
    if (!isCurrentModel(model)) {
      const { providerId } = this.config
      throw new Error(
        `Model must be V3. Provider "${providerId}" returned a V2 model. All providers should be wrapped with wrapProvider to return V3 models.`,
      )
    }
    return model
  }

  async resolveImageModel(model: string | ImageModelV4): Promise<ImageModelV4> {
    if (typeof model !== 'string') return model
    try {
      return this.registry.imageModel(this.address(model))
    } catch (error) {
      throw new ImageModelResolutionError(
        model,
        this.config.providerId,
        error instanceof Error ? error : undefined,
      )
    }
  }

  /** "post", so that it answers only when no other plugin did. */
  createResolveModelPlugin(): AiPlugin {
    return {
      name: '_internal_resolveModel',
      enforce: 'post',
      resolveModel: (modelId) => this.resolveModel(modelId),
    }
  }

  createResolveImageModelPlugin(): AiPlugin {
    return {
      name: '_internal_resolveImageModel',
      enforce: 'post',
      resolveModel: (modelId) => this.resolveImageModel(modelId),
    }
  }

  private addResolver(model: unknown): void {
    if (typeof model === 'string') this.pluginEngine.use(this.createResolveModelPlugin())
  }

  private address = (modelId: string): `${string}:${string}` => `${this.config.providerId}:${modelId}`
}

/**
 * The model that a provider was last asked for: it has built the schemas of its answers, which takes as long as the rest
 * of a call. Other settings make another provider.
 */
const lastModels = new WeakMap<ProviderV4, { modelId: string; model: LanguageModelV4 }>()

type Report = (modelId: string) => (facts: Pick<ProviderCall, 'imageCount' | 'usage'>) => void

const reportImages = (model: ImageModelV4, begin: Report): ImageModelV4 =>
  sdk.wrapImageModel({
    model,
    middleware: {
      specificationVersion: 'v4',
      wrapGenerate: async ({ doGenerate, model: called }) => {
        const report = begin(called.modelId)
        const result = await doGenerate()
        report({ imageCount: result.images.length, usage: result.usage })
        return result
      },
    },
  })

/** How many texts a model takes at once, whoever offers it, where that is less than anybody would ask for. */
const EMBEDDINGS_PER_CALL: readonly [RegExp, number][] = [[/\btext-embedding-v\d/i, 10]]

/** The SDK shares what is more among several calls. */
const limitEmbeddings = (model: EmbeddingModelV4): EmbeddingModelV4 => {
  const limit = EMBEDDINGS_PER_CALL.find(([name]) => name.test(model.modelId))?.[1]
  return limit === undefined
    ? model
    : sdk.wrapEmbeddingModel({
        model,
        middleware: { specificationVersion: 'v4', overrideMaxEmbeddingsPerCall: () => limit },
      })
}

const reportEmbeddings = (model: EmbeddingModelV4, begin: Report): EmbeddingModelV4 =>
  sdk.wrapEmbeddingModel({
    model,
    middleware: {
      specificationVersion: 'v4',
      wrapEmbed: async ({ doEmbed, model: called }) => {
        const report = begin(called.modelId)
        const result = await doEmbed()
        report({ usage: result.usage })
        return result
      },
    },
  })

/** The SDK adapts models of version 3 itself; older ones speak differently. */
const isCurrentModel = ({ specificationVersion }: { specificationVersion: string }): boolean =>
  specificationVersion === 'v4' || specificationVersion === 'v3'

export async function createExecutor(
  providerId: string,
  settings?: ProviderSettings,
  plugins?: readonly AiPlugin[],
): Promise<RuntimeExecutor> {
  if (!extensionRegistry.has(providerId)) {
    throw new Error(`Provider extension "${providerId}" not registered`)
  }
  const provider = await extensionRegistry.createProvider(providerId, settings ?? {})
  const resolver = extensionRegistry.getModelResolver(providerId)
  const modelResolver = resolver && ((modelId: string) => resolver(provider, modelId))
  return RuntimeExecutor.create(providerId, provider, settings, plugins, modelResolver)
}

interface AgentOptions {
  providerId: string
  providerSettings?: ProviderSettings
  modelId: string
  plugins?: readonly AiPlugin[]
  agentSettings: Omit<sdk.ToolLoopAgentSettings<never, sdk.ToolSet>, 'model'>
}

/** The SDK's tool loop around a model with all its plugins. */
export async function createAgent(options: AgentOptions): Promise<sdk.ToolLoopAgent<never, sdk.ToolSet>> {
  const { providerId, providerSettings, modelId, plugins, agentSettings } = options
  const executor = await createExecutor(providerId, providerSettings, plugins)
  const { pluginEngine } = executor
  pluginEngine.use(executor.createResolveModelPlugin())
  const model = await pluginEngine.resolveModel(modelId)
  const settings = await pluginEngine.transformAgentSettings(model, agentSettings as CallParams)
  return new sdk.ToolLoopAgent<never, sdk.ToolSet>({ ...(settings as typeof agentSettings), model })
}
