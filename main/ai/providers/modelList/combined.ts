import { ENDPOINT_TYPE, MODEL_CAPABILITY, type Model, type ModelCapability } from '@shared/data/model'
import { matchesPreset, type Provider } from '@shared/data/provider'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { z } from 'zod'

import { loggerService } from '../../../core/logger'
import { createVertexModelListRequest } from '../vertex/listRequest'
import {
  getVertexModelId,
  getVertexModelPublisher,
  isSupportedVertexPublisherModel,
  isVertexMaasModelId,
} from '../vertex/publisherModels'
import {
  getFromApi,
  getKeyHeaders,
  getVersionedHost,
  isOwnHost,
  listOf,
  type ListOptions,
  type ModelListFetcher,
  toModels,
} from './request'
import { OpenAIModelsResponseSchema, readWindow } from './single'

const logger = loggerService.withContext('ModelList')

/** Services whose models stand in several lists, which are asked for together. */

type OpenAIList = z.infer<typeof OpenAIModelsResponseSchema>

/** A list that adds to the first one: the models of the first are worth having without it. */
const recoverOptionalModelListFailure =
  (context: { providerId: string; endpoint: string }) =>
  (error: unknown): OpenAIList => {
    logger.warn('Skipping optional model list', { ...context, error: getErrorMessage(error) })
    return { data: [] }
  }

/** … unless the user asked to hear of every failure. */
const handleOptionalModelListFailure =
  ({ throwOnError }: ListOptions, context: { providerId: string; endpoint: string }) =>
  (error: unknown): OpenAIList => {
    if (throwOnError) throw error
    return recoverOptionalModelListFailure(context)(error)
  }

// ---- OpenRouter -----------------------------------------------------------------------------------------

const OPENROUTER_LISTS = {
  default: 'https://openrouter.ai/api/v1/models',
  embedding: 'https://openrouter.ai/api/v1/embeddings/models',
  image: 'https://openrouter.ai/api/v1/images/models',
}

export const openRouterFetcher: ModelListFetcher = {
  match: (provider) => matchesPreset(provider, 'openrouter'),
  async fetch(provider, abortSignal, options) {
    const headers = getKeyHeaders(provider)
    const get = (kind: keyof typeof OPENROUTER_LISTS) =>
      getFromApi({
        url: getOpenRouterUrl(provider, kind),
        headers,
        responseSchema: OpenAIModelsResponseSchema,
        abortSignal,
      })
    const context = (endpoint: string) => ({ providerId: provider.id, endpoint })
    const [chat, embedding, image] = await Promise.all([
      get('default'),
      get('embedding').catch(handleOptionalModelListFailure(options, context('openrouter-embedding-models'))),
      get('image').catch(recoverOptionalModelListFailure(context('openrouter-image-models'))),
    ])
    const images = new Map(image.data.map((entry) => [entry.id, entry]))
    return toModels(
      provider,
      [...chat.data, ...embedding.data, ...image.data],
      ({ id }) => id,
      ({ id, name, owned_by, ...entry }) => ({
        apiModelId: id,
        name: images.has(id) ? images.get(id)?.name : name,
        ownedBy: owned_by ?? undefined,
        ...readWindow(entry),
        ...(images.has(id) && {
          capabilities: [MODEL_CAPABILITY.IMAGE_GENERATION],
          endpointTypes: [ENDPOINT_TYPE.OPENAI_IMAGE_GENERATION],
        }),
      }),
    )
  },
}

function getOpenRouterUrl(provider: Provider, kind: keyof typeof OPENROUTER_LISTS): string {
  const config = provider.endpointConfigs?.[ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS]
  const ownUrl = config?.modelsApiUrls?.[kind] ?? OPENROUTER_LISTS[kind]
  if (isOwnHost(provider, ownUrl)) return ownUrl
  return getVersionedHost(provider) + OPENROUTER_LISTS[kind].replace(/^.*\/api\/v1/, '')
}

// ---- PPIO -----------------------------------------------------------------------------------------------

export const ppioFetcher: ModelListFetcher = {
  match: (provider) => matchesPreset(provider, 'ppio'),
  async fetch(provider, abortSignal, options) {
    const headers = getKeyHeaders(provider)
    const get = (query = '') =>
      getFromApi({
        url: `${getVersionedHost(provider)}/models${query}`,
        headers,
        responseSchema: OpenAIModelsResponseSchema,
        abortSignal,
      })
    const optional = (kind: 'embedding' | 'reranker') =>
      get(`?model_type=${kind}`).catch(
        handleOptionalModelListFailure(options, {
          providerId: provider.id,
          endpoint: `ppio-${kind}-models`,
        }),
      )
    const [chat, embedding, reranker] = await Promise.all([
      get(),
      optional('embedding'),
      optional('reranker'),
    ])

    const models = new Map<
      string,
      { id: string; ownedBy?: string; capabilities: ModelCapability[]; contextWindow?: number }
    >()
    const merge = ({ data }: OpenAIList, capability?: ModelCapability) => {
      for (const { id: listedId, owned_by, ...entry } of data) {
        const id = listedId.trim()
        const model = models.get(id) ?? {
          id,
          ownedBy: owned_by ?? undefined,
          capabilities: [],
          ...readWindow(entry),
        }
        if (capability && !model.capabilities.includes(capability)) model.capabilities.push(capability)
        if (id) models.set(id, model)
      }
    }
    merge(chat)
    merge(embedding)
    merge(reranker, MODEL_CAPABILITY.RERANK)
    return toModels(
      provider,
      [...models.values()],
      ({ id }) => id,
      ({ id, ...extra }) => ({ apiModelId: id, ...extra }),
    )
  },
}

// ---- Vertex AI ------------------------------------------------------------------------------------------

/** Google, and the makers of the open models that it hosts. */
const DEFAULT_VERTEX_MODEL_PUBLISHERS = ['google', 'meta', 'openai', 'deepseek-ai', 'qwen']

const VertexPublisherModelsResponseSchema = z.object({
  publisherModels: listOf(
    z.object({ name: z.string(), displayName: z.string().nullish(), description: z.string().nullish() }),
  ).optional(),
  nextPageToken: z.string().optional(),
})
type PublisherModel = NonNullable<
  z.infer<typeof VertexPublisherModelsResponseSchema>['publisherModels']
>[number]

export const vertexFetcher: ModelListFetcher = {
  match: (provider) => matchesPreset(provider, 'vertexai'),
  async fetch(provider, abortSignal, options) {
    const request = await createVertexModelListRequest(provider, options)
    if (!request) return []
    const results = await Promise.allSettled(
      DEFAULT_VERTEX_MODEL_PUBLISHERS.map((publisher) => listPublisher(request, publisher, abortSignal)),
    )
    for (const [index, result] of results.entries()) {
      if (result.status === 'fulfilled') continue
      logger.warn('Skipping Vertex publisher model listing after request failure', {
        providerId: provider.id,
        publisher: DEFAULT_VERTEX_MODEL_PUBLISHERS[index],
        error: getErrorMessage(result.reason),
      })
    }
    const failure = results.find((result) => result.status === 'rejected')
    if (failure && options.throwOnError) throw failure.reason
    const listed = results.flatMap((result) => (result.status === 'fulfilled' ? result.value : []))
    return keepSupported(
      provider,
      toModels(provider, listed, ({ name }) => name, describePublisherModel),
    )
  },
}

async function listPublisher(
  { baseUrl, headers }: { baseUrl: string; headers: Record<string, string> },
  publisher: string,
  abortSignal: AbortSignal | undefined,
): Promise<PublisherModel[]> {
  const models: PublisherModel[] = []
  let pageToken: string | undefined
  do {
    const query = new URLSearchParams({
      pageSize: '100',
      listAllVersions: 'true',
      ...(pageToken && { pageToken }),
    })
    const page = await getFromApi({
      url: `${baseUrl}/v1beta1/publishers/${publisher}/models?${query}`,
      headers,
      responseSchema: VertexPublisherModelsResponseSchema,
      abortSignal,
    })
    models.push(...(page.publisherModels ?? []))
    pageToken = page.nextPageToken
  } while (pageToken)
  return models
}

function describePublisherModel({ name, displayName, description }: PublisherModel) {
  const bareId = getVertexModelId(name)
  const ownedBy = getVertexModelPublisher(name)
  const qualifiedId = `${ownedBy}/${bareId}`
  return {
    apiModelId: isVertexMaasModelId(qualifiedId) ? qualifiedId : bareId,
    name: displayName?.trim() || bareId,
    description: description ?? undefined,
    ownedBy,
  }
}

function keepSupported(provider: Provider, models: Model[]): Model[] {
  const kept = models.filter(
    ({ apiModelId, ownedBy }) =>
      isSupportedVertexPublisherModel(apiModelId) &&
      (ownedBy === 'google' || isVertexMaasModelId(apiModelId)),
  )
  if (kept.length < models.length) {
    logger.info('Filtered unsupported Vertex publisher models from model list', {
      providerId: provider.id,
      filteredCount: models.length - kept.length,
      returnedCount: kept.length,
    })
  }
  return kept
}
