import type { OpenAICompatibleProviderSettings } from '@ai-sdk/openai-compatible'
import { type ImageModelV4, NoSuchModelError, type ProviderV4 } from '@ai-sdk/provider'
import { withoutTrailingSlashes } from '@shared/data/provider'

import type { ImageDialect } from '../images/JsonImageModel'
import type { ServiceKey } from '../images/requests'
import { createKimiWebSearchTool, searchWithMoonshot } from '../moonshotSearch'
import type { ProviderSettings } from '../providerSettings'
import { sourceExtractor } from '../request/foundSources'
import { ProviderExtension, withTools } from './ProviderExtension'

/**
 * Services that chat and embed as OpenAI does and make pictures in a way of their own. Each labels its models
 * "<name>.<api>".
 */

interface Service {
  name: string
  /** Absent: it takes no key. */
  key?: ServiceKey
  baseURL?: string
  transformRequestBody?: OpenAICompatibleProviderSettings['transformRequestBody']
  /** Absent: as OpenAI's. */
  loadImageModels?(settings: ProviderSettings): Promise<(modelId: string) => ImageModelV4>
}

async function createService(
  { name, key, baseURL: usual = '', transformRequestBody, loadImageModels }: Service,
  given: ProviderSettings,
): Promise<ProviderV4 & { textEmbeddingModel: ProviderV4['embeddingModel'] }> {
  const [{ createOpenAICompatible }, { readKey }] = await Promise.all([
    import('@ai-sdk/openai-compatible'),
    import('../images/requests'),
  ])
  const baseURL = withoutTrailingSlashes(given.baseURL || usual)
  if (!baseURL) {
    throw new Error(
      `${key?.service ?? 'OVMS'} provider requires a non-empty \`baseURL\`. Without it requests have nowhere to go.`,
    )
  }
  const settings = { ...given, baseURL }
  const provider = createOpenAICompatible({
    ...settings,
    name,
    transformRequestBody,
    metadataExtractor: sourceExtractor,
    // Read for every request: a key of the environment may come later.
    apiKey: () => (key ? readKey(given, key) : ''),
  })
  const imageModel = await loadImageModels?.(settings)
  return imageModel ? Object.assign(provider, { imageModel }) : provider
}

/** Those that make pictures as tasks; see images/transports.ts. */
const loadTaskModels = (provider: string) => async (settings: ProviderSettings) => {
  const [{ resolveImageTransport }, { createImageGenerationModel }] = await Promise.all([
    import('../images/transports'),
    import('../images/ImageTaskTransport'),
  ])
  const transport = (await resolveImageTransport(provider, settings))!
  return (modelId: string) => createImageGenerationModel(modelId, { provider, transport })
}

const loadJsonModels =
  (name: string, key: ServiceKey, loadDialect: () => Promise<ImageDialect>) =>
  async ({ baseURL = '', apiKey, headers, fetch }: ProviderSettings) => {
    const [dialect, { createJsonImageModel }, { authorize }] = await Promise.all([
      loadDialect(),
      import('../images/JsonImageModel'),
      import('../images/requests'),
    ])
    const config = {
      provider: `${name}.image`,
      url: ({ path }: { path: string }) => baseURL + path,
      headers: () => authorize({ apiKey, headers }, key),
      fetch,
    }
    return (modelId: string) => createJsonImageModel(modelId, config, dialect)
  }

const extension = (service: Service) =>
  new ProviderExtension({ name: service.name, create: (settings) => createService(service, settings) })

const MINIMAX = { variable: 'MINIMAX_API_KEY', service: 'MiniMax' }
const SILICON = { variable: 'SILICONFLOW_API_KEY', service: 'SiliconFlow' }

const MinimaxExtension = extension({
  name: 'minimax',
  key: MINIMAX,
  baseURL: 'https://api.minimaxi.com/v1',
  loadImageModels: loadJsonModels(
    'minimax',
    MINIMAX,
    async () => (await import('../images/serviceModels')).minimax,
  ),
})

const SiliconExtension = extension({
  name: 'silicon',
  key: SILICON,
  baseURL: 'https://api.siliconflow.cn/v1',
  loadImageModels: loadJsonModels(
    'silicon',
    SILICON,
    async () => (await import('../images/serviceModels')).silicon,
  ),
})

const ZhipuExtension = extension({
  name: 'zhipu',
  key: { variable: 'ZHIPU_API_KEY', service: 'Zhipu' },
  baseURL: 'https://open.bigmodel.cn/api/paas/v4',
  // Its own search stands among the tools.
  transformRequestBody({ web_search, tools = [], ...body }) {
    const search = web_search ? [{ type: 'web_search', web_search }] : []
    const all = [...(tools as object[]), ...search]
    return all.length > 0 ? { ...body, tools: all } : body
  },
})

const MoonshotExtension = new ProviderExtension({
  name: 'moonshot',
  toolFactories: {
    // The provider at hand may hold another key than this call's, so the call brings its own settings.
    'web-search': () => (settings) =>
      withTools({ web_search: createKimiWebSearchTool(searchWithMoonshot(settings)) }),
  },
  create: (settings) =>
    createService(
      {
        name: 'moonshot',
        key: { variable: 'MOONSHOT_API_KEY', service: 'Moonshot' },
        baseURL: 'https://api.moonshot.cn/v1',
        loadImageModels: async () => (modelId) => {
          throw new NoSuchModelError({ modelId, modelType: 'imageModel' })
        },
      },
      settings,
    ),
})

const ModelscopeExtension = extension({
  name: 'modelscope',
  key: { variable: 'MODELSCOPE_API_KEY', service: 'ModelScope' },
  loadImageModels: loadTaskModels('modelscope'),
})

const PpioExtension = extension({
  name: 'ppio',
  key: { variable: 'PPIO_API_KEY', service: 'PPIO' },
  loadImageModels: loadTaskModels('ppio'),
})

const OvmsExtension = extension({ name: 'ovms', loadImageModels: loadTaskModels('ovms') })

const DashScopeExtension = new ProviderExtension({
  name: 'dashscope',
  async create(settings) {
    const [
      { DASHSCOPE_KEY: key, getDashScopeRerankBaseURL },
      { authorize },
      { OpenAICompatibleRerankingModel },
    ] = await Promise.all([
      import('../images/dashScope'),
      import('../images/requests'),
      import('../reranking'),
    ])
    const service = { name: 'dashscope', key, loadImageModels: loadTaskModels('dashscope') }
    const provider = await createService(service, settings)
    const rerankBaseURL = getDashScopeRerankBaseURL(settings.baseURL ?? '')
    return Object.assign(provider, {
      rerankingModel: (modelId: string) =>
        new OpenAICompatibleRerankingModel(modelId, {
          provider: 'dashscope.rerank',
          url: ({ path }) => rerankBaseURL + (path === '/rerank' ? '/reranks' : path),
          headers: () => authorize(settings, key),
          fetch: settings.fetch,
        }),
    })
  },
})

export const services: readonly ProviderExtension[] = [
  DashScopeExtension,
  MinimaxExtension,
  ModelscopeExtension,
  MoonshotExtension,
  OvmsExtension,
  PpioExtension,
  SiliconExtension,
  ZhipuExtension,
]
