import type { LanguageModelV4, ProviderV4 } from '@ai-sdk/provider'

import type { ProviderSettings } from '../providerSettings'
import { sourceExtractor } from '../request/foundSources'
import { nameOutputLimit } from '../request/limits'
import { fitMessages } from '../request/messageForm'
import { ProviderExtension } from './ProviderExtension'

/** Services that pass one key on to the models of many makers, each over its maker's API. */

export const ZentriInExtension = new ProviderExtension({
  name: 'zentriin',
  variants: [{ suffix: 'chat' }],
  create: (settings, variant) =>
    variant === 'chat'
      ? createGatewayProvider('zentriin-chat', { ...settings, endpointType: 'openai' })
      : createGatewayProvider('zentriin', { endpointType: 'openai-response', ...settings }),
})

const gateway = (name: string) =>
  new ProviderExtension({ name, create: (settings) => createGatewayProvider(name, settings) })

/** The AI gateway has a protocol of its own, which the SDK speaks. */
const AiGatewayExtension = new ProviderExtension({
  name: 'gateway',
  async create(settings) {
    const [{ createGateway }, { createGatewayGeminiImageModel, isGatewayGeminiImageModel }] =
      await Promise.all([import('@ai-sdk/gateway'), import('../images/gatewayGemini')])
    const gateway = createGateway(settings)
    const { imageModel: createImageModel, languageModel } = gateway
    const imageModel = (modelId: string) =>
      isGatewayGeminiImageModel(modelId)
        ? createGatewayGeminiImageModel(languageModel(modelId), modelId)
        : createImageModel(modelId)
    return Object.assign(gateway, { imageModel, image: imageModel })
  },
})

export const furtherGateways = [gateway('newapi'), gateway('aihubmix'), gateway('dmxapi'), AiGatewayExtension]

/**
 * The settings name the API of one model, so only that API's package is loaded. The second part of a model's label
 * names it too: by it the tools of the maker are found.
 */
async function createGatewayProvider(name: string, settings: ProviderSettings): Promise<ProviderV4> {
  const { baseURL = '' } = settings
  const [sdk, { createOpenAICompatibleRerankingModel }, languageModel, imageModel] = await Promise.all([
    import('@ai-sdk/openai-compatible'),
    import('../reranking'),
    loadLanguageModels(name, settings),
    import('../images/gatewayModels').then((models) => models.loadGatewayImageModels(name, settings)),
  ])
  const compatible = sdk.createOpenAICompatible({
    ...settings,
    name,
    baseURL,
    supportsStructuredOutputs: true,
    metadataExtractor: sourceExtractor,
    transformRequestBody: (body) => nameOutputLimit(fitMessages(body, settings)),
  })
  return {
    specificationVersion: 'v4',
    languageModel: languageModel ?? compatible.languageModel,
    embeddingModel: compatible.embeddingModel,
    imageModel,
    rerankingModel: (modelId) =>
      createOpenAICompatibleRerankingModel(modelId, { ...settings, name, baseURL }),
  }
}

async function loadLanguageModels(
  name: string,
  settings: ProviderSettings,
): Promise<((modelId: string) => LanguageModelV4) | undefined> {
  const { apiKey = '', baseURL = '', headers, fetch } = settings
  const bearer = { ...(apiKey && { Authorization: `Bearer ${apiKey}` }), ...headers }
  switch (settings.endpointType) {
    case 'anthropic': {
      const { createAnthropic } = await import('@ai-sdk/anthropic')
      return createAnthropic({
        name: `${name}.anthropic`,
        baseURL: settings.anthropicBaseURL || baseURL,
        apiKey,
        headers: bearer,
        fetch,
      }).languageModel
    }
    case 'gemini': {
      const { createGoogle } = await import('@ai-sdk/google')
      const google = createGoogle({
        name: `${name}.google`,
        baseURL: settings.geminiBaseURL || baseURL,
        apiKey,
        headers: bearer,
        fetch,
      })
      // Google's own addresses know no maker before the name.
      return (modelId) => google.languageModel(modelId.replace(/^google\//, ''))
    }
    case 'openai-response': {
      const { OpenAIResponsesLanguageModel } = await import('@ai-sdk/openai/internal')
      return (modelId) =>
        new OpenAIResponsesLanguageModel(modelId, {
          provider: `${name}.openai`,
          url: ({ path }) => baseURL + path,
          headers: () => bearer,
          fetch,
          fileIdPrefixes: ['file-'],
        })
    }
    case 'embedding':
      return () => {
        throw new Error('Use embeddingModel() for embedding endpoint type')
      }
    case 'jina-rerank':
      return () => {
        throw new Error('Use rerankingModel() for jina-rerank endpoint type')
      }
    default:
      return undefined
  }
}
