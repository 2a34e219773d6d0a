import type { AnthropicProvider } from '@ai-sdk/anthropic'
import type { AzureOpenAIProvider } from '@ai-sdk/azure'
import type { GoogleProvider } from '@ai-sdk/google'
import type { OpenAIProvider } from '@ai-sdk/openai'
import type { OpenAICompatibleProviderSettings } from '@ai-sdk/openai-compatible'
import type { ProviderV4 } from '@ai-sdk/provider'
import type { XaiProvider } from '@ai-sdk/xai'

import type { ProviderSettings } from '../providerSettings'
import { sourceExtractor } from '../request/foundSources'
import { nameOutputLimit } from '../request/limits'
import { fitMessages } from '../request/messageForm'
import {
  BedrockExtension,
  searchWithGoogle,
  VertexAnthropicExtension,
  VertexExtension,
  VertexMaasExtension,
} from './clouds'
import { ExtensionRegistry } from './ExtensionRegistry'
import { furtherGateways, ZentriInExtension } from './gateways'
import { LocalEmbeddingExtension } from './localEmbedding'
import { readOptionsAs } from './optionNames'
import { ProviderExtension, type ToolFactories, withTools } from './ProviderExtension'
import { services } from './services'

/**
 * Every kind of provider, each made by its SDK package. A package is loaded when its first provider is made.
 */

const searchWithOpenAI: ToolFactories<Pick<OpenAIProvider, 'tools'> & ProviderV4> = {
  'web-search':
    ({ tools }) =>
    (config) =>
      withTools({ web_search: tools.webSearch(config) }),
}
/** OpenAI's chat completions have no tools of their own; what searches there is asked by request fields. */
const noTools: ToolFactories = { 'web-search': () => () => ({}) }

const OpenAIExtension = new ProviderExtension<OpenAIProvider>({
  name: 'openai',
  variants: [
    { suffix: 'chat', resolveModel: (provider, modelId) => provider.chat(modelId), toolFactories: noTools },
  ],
  toolFactories: searchWithOpenAI,
  create: async (settings) => (await import('@ai-sdk/openai')).createOpenAI(settings),
})

const OpenAICompatibleExtension = new ProviderExtension({
  name: 'openai-compatible',
  create: (settings) =>
    createOpenAICompatible({
      ...settings,
      transformRequestBody: (body) => nameOutputLimit(fitMessages(body, settings)),
    }),
})

const CopilotExtension = new ProviderExtension({
  name: 'github-copilot-openai-compatible',
  create: (settings) => createOpenAICompatible(settings),
})

/** Chat, embeddings and reranking at one address. */
async function createOpenAICompatible(
  settings: ProviderSettings & Pick<OpenAICompatibleProviderSettings, 'transformRequestBody'>,
): Promise<ProviderV4> {
  const { name = 'openai-compatible', baseURL = '' } = settings
  const [sdk, { createOpenAICompatibleRerankingModel }, { createDoubaoImageModel }] = await Promise.all([
    import('@ai-sdk/openai-compatible'),
    import('../reranking'),
    import('../images/serviceModels'),
  ])
  const provider = sdk.createOpenAICompatible({
    ...settings,
    name,
    baseURL,
    supportsStructuredOutputs: true,
    metadataExtractor: sourceExtractor,
  })
  const { imageModel } = provider
  return Object.assign(provider, {
    imageModel: (modelId: string) =>
      createDoubaoImageModel(modelId, { ...settings, name }) ?? imageModel(modelId),
    // The SDK takes what stands before the first dot for the name, and people call providers "example.com".
    languageModel: await readOptionsAs(name, name.split('.')[0]!, provider.languageModel),
    rerankingModel: (modelId: string) =>
      createOpenAICompatibleRerankingModel(modelId, { ...settings, name, baseURL }),
  })
}

const OpenRouterExtension = new ProviderExtension({
  name: 'openrouter',
  toolFactories: {
    'web-search':
      () =>
      ({ maxResults, excludedDomains }) => {
        const plugin = { id: 'web', max_results: maxResults, exclude_domains: excludedDomains }
        return { providerOptions: { openrouter: { plugins: [plugin] } } }
      },
  },
  async create(settings) {
    const [{ createOpenRouter }, provider] = await Promise.all([
      import('@openrouter/ai-sdk-provider'),
      createOpenAICompatible({ ...settings, name: 'openrouter' }),
    ])
    const { chat } = createOpenRouter(settings)
    const languageModel = (modelId: string) =>
      chat(modelId, {
        // With it comes what the answer cost.
        usage: { include: true },
        // Most models behind it can't be held to every word of a schema.
        structuredOutputs: { strict: false },
      })
    return Object.assign(provider, { languageModel })
  },
})

const searchWithClaude: ToolFactories<Pick<AnthropicProvider, 'tools'> & ProviderV4> = {
  'web-search':
    ({ tools }) =>
    (config) =>
      withTools({ web_search: tools.webSearch_20250305(config) }),
  'url-context':
    ({ tools }) =>
    (config) =>
      withTools({ web_fetch: tools.webFetch_20250910(config) }),
}

const AnthropicExtension = new ProviderExtension<AnthropicProvider>({
  name: 'anthropic',
  toolFactories: searchWithClaude,
  create: async (settings) => (await import('@ai-sdk/anthropic')).createAnthropic(settings),
})

const GoogleExtension = new ProviderExtension<GoogleProvider>({
  name: 'google',
  toolFactories: searchWithGoogle,
  async create(settings) {
    const [{ createGoogle }, { createImagenModel, isImagenModel }] = await Promise.all([
      import('@ai-sdk/google'),
      import('../images/serviceModels'),
    ])
    const provider = createGoogle(settings)
    const { imageModel: createGeminiModel } = provider
    const imageModel = (modelId: string) =>
      isImagenModel(modelId) ? createImagenModel(modelId, settings) : createGeminiModel(modelId)
    return Object.assign(provider, { imageModel })
  },
})

/** Chat completions unless a variant is named. Claude runs there as well, over Anthropic's API. */
const AzureExtension = new ProviderExtension<AzureOpenAIProvider | AnthropicProvider>({
  name: 'azure',
  variants: [
    {
      suffix: 'responses',
      resolveModel: (provider, modelId) => (provider as AzureOpenAIProvider).responses(modelId),
      toolFactories: searchWithOpenAI as ToolFactories,
    },
    { suffix: 'anthropic', toolFactories: searchWithClaude as ToolFactories },
  ],
  toolFactories: noTools,
  async create(settings, variant) {
    if (variant === 'anthropic') return AnthropicExtension.config.create(settings, undefined)
    const provider = (await import('@ai-sdk/azure')).createAzure(settings)
    return Object.assign(provider, { languageModel: provider.chat })
  },
})

/** The SDK speaks to xAI's Responses API alone; chat completions go the common way. */
const XaiExtension = new ProviderExtension({
  name: 'xai',
  variants: [
    {
      suffix: 'responses',
      toolFactories: {
        'web-search': (provider) => (config) => {
          const { tools } = provider as XaiProvider
          return withTools({
            web_search: tools.webSearch(config['webSearch'] as object),
            x_search: tools.xSearch(config['xSearch'] as object),
          })
        },
      },
    },
  ],
  async create(settings, variant) {
    const provider = (await import('@ai-sdk/xai')).createXai(settings)
    if (variant === 'responses') return provider
    const baseURL = settings.baseURL || 'https://api.x.ai/v1'
    const { languageModel } = await createOpenAICompatible({ ...settings, baseURL, name: 'xai' })
    return Object.assign(provider, { languageModel })
  },
})

const DeepSeekExtension = new ProviderExtension({
  name: 'deepseek',
  create: async (settings) => (await import('@ai-sdk/deepseek')).createDeepSeek(settings),
})

const OllamaExtension = new ProviderExtension({
  name: 'ollama',
  create: async (settings) => (await import('../ollama/createOllama')).createOllama(settings),
})

const coreExtensions: readonly ProviderExtension[] = [
  AnthropicExtension,
  AzureExtension,
  ZentriInExtension,
  DeepSeekExtension,
  GoogleExtension,
  OpenAICompatibleExtension,
  OpenAIExtension,
  OpenRouterExtension,
  XaiExtension,
]

export const allExtensions: readonly ProviderExtension[] = [
  ...coreExtensions,
  BedrockExtension,
  CopilotExtension,
  LocalEmbeddingExtension,
  OllamaExtension,
  VertexExtension,
  VertexAnthropicExtension,
  VertexMaasExtension,
  ...furtherGateways,
  ...services,
]

export const extensionRegistry = new ExtensionRegistry().registerAll(allExtensions)
