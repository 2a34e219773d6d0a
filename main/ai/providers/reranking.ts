import type { RerankingModelV4, RerankingModelV4CallOptions, RerankingModelV4Result } from '@ai-sdk/provider'
import {
  combineHeaders,
  createJsonErrorResponseHandler,
  createJsonResponseHandler,
  type FetchFunction,
  postJsonToApi,
} from '@ai-sdk/provider-utils'
import { withoutTrailingSlashes } from '@shared/data/provider'
import { isRecord } from '@shared/utils/isRecord'
import { z } from 'zod'

/** Sorts documents by how well they answer a query, at the "/rerank" endpoint that most services offer alike. */
export function createOpenAICompatibleRerankingModel(
  modelId: string,
  settings: RerankingSettings,
): RerankingModelV4 {
  const { name, apiKey, headers, queryParams, fetch } = settings
  const baseURL = withoutTrailingSlashes(settings.baseURL)
  if (!baseURL) throw new Error('OpenAI-compatible reranking model requires baseURL')
  return new OpenAICompatibleRerankingModel(modelId, {
    provider: `${name}.rerank`,
    url: ({ path }) => {
      const url = new URL(baseURL + path)
      if (queryParams) url.search = new URLSearchParams(queryParams).toString()
      return url.href
    },
    headers: () => ({ ...(apiKey && { Authorization: `Bearer ${apiKey}` }), ...headers }),
    fetch,
  })
}

interface RerankingSettings {
  baseURL: string
  /** Prefixes the model's label. */
  name: string
  apiKey?: string
  headers?: Record<string, string>
  queryParams?: Record<string, string>
  fetch?: FetchFunction
}

interface RerankingConfig {
  provider: string
  url(request: { path: string; modelId: string }): string
  headers(): Record<string, string | undefined>
  fetch?: FetchFunction
}

export class OpenAICompatibleRerankingModel implements RerankingModelV4 {
  readonly specificationVersion = 'v4'

  constructor(
    readonly modelId: string,
    private readonly config: RerankingConfig,
  ) {}

  get provider(): string {
    return this.config.provider
  }

  async doRerank(options: RerankingModelV4CallOptions): Promise<RerankingModelV4Result> {
    const { documents, query, topN, headers, abortSignal } = options
    if (documents.type !== 'text')
      throw new Error('OpenAI-compatible reranking model only supports text documents')
    const { modelId, config } = this
    const { value, responseHeaders } = await postJsonToApi({
      url: config.url({ path: '/rerank', modelId }),
      headers: combineHeaders(config.headers(), headers),
      body: {
        model: modelId,
        query,
        documents: documents.values,
        ...(topN !== undefined && { top_n: topN }),
      },
      successfulResponseHandler: createJsonResponseHandler(z.unknown()),
      failedResponseHandler,
      abortSignal,
      fetch: config.fetch,
    })
    return {
      ranking: parseRerankResponse(value, documents.values.length),
      response: { headers: responseHeaders, body: value },
    }
  }
}

const ErrorSchema = z.union([
  z.object({ error: z.object({ message: z.string() }) }),
  z.object({ message: z.string() }),
  z.object({ detail: z.string() }),
])
const failedResponseHandler = createJsonErrorResponseHandler({
  errorSchema: ErrorSchema,
  errorToMessage: (body) =>
    'error' in body ? body.error.message : 'message' in body ? body.message : body.detail,
})

export function parseRerankResponse(
  body: unknown,
  documentCount: number,
): { index: number; relevanceScore: number }[] {
  // Voyage calls them "data".
  const results = isRecord(body) ? (body['results'] ?? body['data']) : undefined
  if (!Array.isArray(results)) throw new Error('Rerank response must contain a results array')
  return results.map((result: unknown) => {
    if (!isRecord(result)) throw new Error('Rerank response results must be objects')
    const { index, relevance_score: relevanceScore } = result
    if (typeof index !== 'number' || typeof relevanceScore !== 'number')
      throw new Error('Rerank response results must contain numeric index and relevance_score')
    if (!Number.isInteger(index) || index < 0 || index >= documentCount)
      throw new Error('Rerank response results must reference a valid document index')
    return { index, relevanceScore }
  })
}
