import {
  ENDPOINT_TYPE,
  type EndpointType,
  EndpointTypeSchema,
  endpointImpliedCapability,
  type Model,
  type TokenLimits,
} from '@shared/data/model'
import {
  formatApiHost,
  matchesPreset,
  type Provider,
  type SystemProviderId,
  withoutTrailingSlashes,
} from '@shared/data/provider'
import { z } from 'zod'

import { COPILOT_DEFAULT_HEADERS, copilotService } from '../copilotService'
import { getBaseUrl } from '../endpoints'
import { defaultAppHeaders, getRequestHeaders, mergeHeaders } from '../requestHeaders'
import {
  getFromApi,
  getHost,
  getKey,
  getKeyHeaders,
  getVersionedHost,
  isOwnHost,
  type ListedModel,
  listOf,
  type ModelListFetcher,
  toModels,
  withoutSuffix,
} from './request'

/** Services that answer one question with one list. */

interface Listing<Body, Entry> {
  url(provider: Provider): string
  headers?(provider: Provider): Record<string, string> | Promise<Record<string, string>>
  schema: z.ZodType<Body>
  entries(body: Body): readonly Entry[]
  key(entry: NoInfer<Entry>): string
  describe(entry: NoInfer<Entry>): ListedModel
}

const lists = <Body, Entry>(
  presetId: SystemProviderId | undefined,
  { url, headers = getKeyHeaders, schema, entries, key, describe }: Listing<Body, Entry>,
): ModelListFetcher => ({
  match: (provider) => !presetId || matchesPreset(provider, presetId),
  async fetch(provider, abortSignal): Promise<Model[]> {
    const body = await getFromApi({
      url: url(provider),
      headers: await headers(provider),
      responseSchema: schema,
      abortSignal,
    })
    return toModels(provider, entries(body), key, describe)
  },
})

const text = z.string().nullish().catch(null)
const dataOf = <Entry extends z.ZodType>(entry: Entry) => z.object({ data: listOf(entry) })
const getData = <Entry>({ data }: { data: Entry[] }) => data
const getId = ({ id }: { id: string }) => id
const listUrl = (provider: Provider) => `${getVersionedHost(provider)}/models`

const count = z.number().int().positive().optional().catch(undefined)
/** How much a model reads, which each kind of server calls by a name of its own. */
const windowFields = {
  context_length: count,
  context_window: count,
  max_context_length: count,
  max_model_len: count,
}
export const readWindow = (entry: { [Field in keyof typeof windowFields]?: number }): TokenLimits => ({
  contextWindow:
    entry.context_length ?? entry.context_window ?? entry.max_context_length ?? entry.max_model_len,
})

/** What OpenAI answers, and with a name and a window whoever speaks like it. */
export const OpenAIModelsResponseSchema = dataOf(
  z.object({ id: z.string(), name: text, owned_by: text, ...windowFields }),
)
type OpenAIEntry = z.infer<typeof OpenAIModelsResponseSchema>['data'][number]
const describeOpenAI = ({ id, name, owned_by, ...entry }: OpenAIEntry) => ({
  apiModelId: id,
  name,
  ownedBy: owned_by ?? undefined,
  ...readWindow(entry),
})

export const openAICompatibleFetcher = lists(undefined, {
  url: listUrl,
  schema: OpenAIModelsResponseSchema,
  entries: getData,
  key: getId,
  describe: describeOpenAI,
})

/** Left out: what only answers to APIs that the application doesn't speak. */
const isSupportedOpenAIModel = (id: string) => !/^(?:babbage|davinci)|-instruct|moderation|realtime/.test(id)

export const openAIFetcher = lists('openai', {
  url: listUrl,
  schema: OpenAIModelsResponseSchema,
  entries: ({ data }) => data.filter(({ id }) => isSupportedOpenAIModel(id)),
  key: getId,
  describe: ({ id, owned_by }) => ({ apiModelId: id, ownedBy: owned_by ?? undefined }),
})

const ANTHROPIC_VERSION = '2023-06-01'

export const anthropicFetcher = lists('anthropic', {
  url: (provider) => `${listUrl(provider)}?limit=1000`,
  headers: (provider) => ownKeyHeaders(provider, 'x-api-key', { 'anthropic-version': ANTHROPIC_VERSION }),
  schema: dataOf(z.object({ id: z.string(), display_name: text })),
  entries: getData,
  key: getId,
  describe: ({ id, display_name }) => ({ apiModelId: id, name: display_name, ownedBy: 'anthropic' }),
})

const ownKeyHeaders = (provider: Provider, name: string, others: Record<string, string> = {}) =>
  getRequestHeaders(provider, {
    ...defaultAppHeaders(),
    [name]: getKey(provider),
    ...others,
  })

const EXCLUDED_GEMINI_GENERATION_METHODS = ['predictLongRunning', 'bidiGenerateContent']
const EXCLUDED_GEMINI_MODEL_KEYWORDS = ['aqa', 'veo', 'live']
const GeminiModelSchema = z.object({
  name: z.string(),
  displayName: text,
  description: text,
  supportedGenerationMethods: z.array(z.string()).nullish().catch(null),
  inputTokenLimit: count,
  outputTokenLimit: count,
})
const withoutModelsPrefix = (name: string) => name.replace(/^models\//, '')

function isSupportedGeminiModel({ name, supportedGenerationMethods }: z.infer<typeof GeminiModelSchema>) {
  if (supportedGenerationMethods?.some((method) => EXCLUDED_GEMINI_GENERATION_METHODS.includes(method)))
    return false
  const id = withoutModelsPrefix(name).toLowerCase()
  return !EXCLUDED_GEMINI_MODEL_KEYWORDS.some((keyword) => id.includes(keyword))
}

export const geminiFetcher = lists('gemini', {
  url: (provider) => `${withoutSuffix(getHost(provider), '/v1', '/v1beta')}/v1beta/models?pageSize=1000`,
  headers: (provider) => ownKeyHeaders(provider, 'x-goog-api-key'),
  schema: z.object({ models: listOf(GeminiModelSchema) }),
  entries: ({ models }) => models.filter(isSupportedGeminiModel),
  key: ({ name }) => name,
  describe: ({ name, displayName, description, inputTokenLimit, outputTokenLimit }) => ({
    apiModelId: withoutModelsPrefix(name),
    name: displayName,
    description: description ?? undefined,
    contextWindow: inputTokenLimit,
    maxOutputTokens: outputTokenLimit,
  }),
})

export const ollamaFetcher = lists('ollama', {
  url: (provider) => `${withoutSuffix(withoutSuffix(getHost(provider), '/v1'), '/api')}/api/tags`,
  schema: z.object({ models: listOf(z.object({ name: z.string() })) }),
  entries: ({ models }) => models,
  key: ({ name }) => name,
  describe: ({ name }) => ({ apiModelId: name, ownedBy: 'ollama' }),
})

export const aiHubMixFetcher = lists('aihubmix', {
  url: (provider) => `${withoutSuffix(getHost(provider), '/v1')}/api/v1/models`,
  schema: dataOf(z.object({ model_id: z.string(), model_name: text, desc: text, ...windowFields })),
  entries: getData,
  key: ({ model_id }) => model_id,
  describe: ({ model_id, model_name, desc, ...entry }) => ({
    apiModelId: model_id,
    name: model_name,
    description: desc ?? undefined,
    ...readWindow(entry),
  }),
})

const GITHUB_CATALOG_URL = 'https://models.github.ai/catalog/models'

export const githubFetcher = lists('github', {
  url: (provider) =>
    isOwnHost(provider, GITHUB_CATALOG_URL)
      ? GITHUB_CATALOG_URL
      : new URL('/catalog/models', getHost(provider)).href,
  schema: listOf(z.object({ id: z.string(), name: text, summary: text, description: text, publisher: text })),
  entries: (models) => models,
  key: getId,
  describe: ({ id, name, summary, description, publisher }) => ({
    apiModelId: id,
    name,
    description: summary?.trim() || description?.trim() || undefined,
    ownedBy: publisher ?? undefined,
  }),
})

/** Copilot lists more than it answers with: what its rules switched off, its routers, and models of speech. */
const isSupportedCopilotModel = ({ id, policy }: { id: string; policy?: { state?: string | null } | null }) =>
  policy?.state !== 'disabled' &&
  !/^accounts\/[^/]+\/routers(?:\/|$)/i.test(id) &&
  !/^(?:tts|whisper|speech)/i.test(id.split('/').at(-1)!)

const CopilotModelSchema = z.object({
  id: z.string(),
  owned_by: text,
  policy: z.object({ state: text }).nullish(),
  supported_endpoints: z.array(z.string()).optional().catch(undefined),
  capabilities: z
    .object({
      limits: z.object({
        max_context_window_tokens: count,
        max_prompt_tokens: count,
        max_output_tokens: count,
      }),
    })
    .optional()
    .catch(undefined),
})

/** Newer models of OpenAI answer only over the second. Of those that answer over both, the first is the usual one. */
const COPILOT_ENDPOINTS = [
  ['/chat/completions', ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS],
  ['/responses', ENDPOINT_TYPE.OPENAI_RESPONSES],
] as const

function readCopilotEndpoints(supported: readonly string[] = []): EndpointType[] | undefined {
  const types = COPILOT_ENDPOINTS.flatMap(([path, type]) => (supported.includes(path) ? type : []))
  return types.length > 0 ? types : undefined
}

export const copilotFetcher = lists('copilot', {
  url: (provider) =>
    `${withoutTrailingSlashes(getBaseUrl(provider, ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS))}/models`,
  async headers(provider) {
    const headers = getRequestHeaders(provider, COPILOT_DEFAULT_HEADERS)
    const { token } = await copilotService.getToken(headers)
    return mergeHeaders(headers, { Authorization: `Bearer ${token}` })
  },
  schema: dataOf(CopilotModelSchema),
  entries: ({ data }) => data.filter(isSupportedCopilotModel),
  key: getId,
  describe: ({ id, owned_by, capabilities, supported_endpoints }) => ({
    apiModelId: id,
    ownedBy: owned_by ?? undefined,
    endpointTypes: readCopilotEndpoints(supported_endpoints),
    contextWindow: capabilities?.limits.max_context_window_tokens,
    maxInputTokens: capabilities?.limits.max_prompt_tokens,
    maxOutputTokens: capabilities?.limits.max_output_tokens,
  }),
})

const OvmsModelSchema = z.object({
  model_version_status: z.array(z.object({ state: z.string().optional() })).optional(),
})

export const ovmsFetcher = lists('ovms', {
  url: (provider) => `${formatApiHost(withoutSuffix(getHost(provider), '/v1'))}/config`,
  schema: z.record(z.string(), OvmsModelSchema),
  entries: (models) =>
    Object.entries(models).flatMap(([name, { model_version_status: versions }]) =>
      versions?.some(({ state }) => state === 'AVAILABLE') ? [name] : [],
    ),
  key: (name) => name,
  describe: (name) => ({ apiModelId: name, ownedBy: 'ovms' }),
})

export const togetherFetcher = lists('together', {
  url: listUrl,
  schema: listOf(
    z.object({
      id: z.string(),
      display_name: text,
      description: text,
      organization: text,
      ...windowFields,
    }),
  ),
  entries: (models) => models,
  key: getId,
  describe: ({ id, display_name, description, organization, ...entry }) => ({
    apiModelId: id,
    name: display_name,
    description: description ?? undefined,
    ownedBy: organization ?? undefined,
    ...readWindow(entry),
  }),
})

const ENDPOINT_TYPE_ALIASES: Record<string, EndpointType> = {
  openai: ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS,
  'openai-response': ENDPOINT_TYPE.OPENAI_RESPONSES,
  anthropic: ENDPOINT_TYPE.ANTHROPIC_MESSAGES,
  gemini: ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT,
  'image-generation': ENDPOINT_TYPE.OPENAI_IMAGE_GENERATION,
  embeddings: ENDPOINT_TYPE.OPENAI_EMBEDDINGS,
  'jina-rerank': ENDPOINT_TYPE.JINA_RERANK,
}

/** Gateways have words of their own for the wire APIs. */
function normalizeEndpointTypes(values: readonly string[] | null | undefined): EndpointType[] | undefined {
  const types = (values ?? []).flatMap((value) => {
    const word = value.trim().toLowerCase()
    const alias = Object.hasOwn(ENDPOINT_TYPE_ALIASES, word) ? ENDPOINT_TYPE_ALIASES[word] : undefined
    return alias ?? EndpointTypeSchema.safeParse(word).data ?? []
  })
  return types.length ? [...new Set(types)] : undefined
}

export const newApiFetcher = lists('new-api', {
  url: listUrl,
  schema: dataOf(
    z.object({
      id: z.string(),
      owned_by: text,
      supported_endpoint_types: z.array(z.string()).nullish().catch(null),
      ...windowFields,
    }),
  ),
  entries: getData,
  key: getId,
  describe({ id, owned_by, supported_endpoint_types, ...entry }) {
    const endpointTypes = normalizeEndpointTypes(supported_endpoint_types)
    const capability = endpointImpliedCapability(endpointTypes?.[0])
    return {
      apiModelId: id,
      ownedBy: owned_by ?? undefined,
      endpointTypes,
      capabilities: capability && [capability],
      ...readWindow(entry),
    }
  },
})

const GATEWAY_CONFIG_URL = 'https://ai-gateway.vercel.sh/v3/ai/config'

export const gatewayFetcher = lists('gateway', {
  url: (provider) =>
    isOwnHost(provider, GATEWAY_CONFIG_URL)
      ? GATEWAY_CONFIG_URL
      : new URL('/v3/ai/config', getHost(provider)).href,
  headers: (provider) => mergeHeaders(getKeyHeaders(provider), { 'ai-gateway-protocol-version': '0.0.1' }),
  schema: z.object({
    models: listOf(
      z.object({
        id: z.string(),
        name: text,
        description: text,
        specification: z.object({ provider: text }).nullish(),
      }),
    ),
  }),
  entries: ({ models }) => models,
  key: getId,
  describe: ({ id, name, description, specification }) => ({
    apiModelId: id,
    name,
    description: description ?? undefined,
    ownedBy: specification?.provider ?? undefined,
  }),
})

export const jinaFetcher = lists('jina', {
  url: listUrl,
  schema: OpenAIModelsResponseSchema,
  entries: ({ data }) => data,
  key: getId,
  describe: (entry) => ({ ...describeOpenAI(entry), apiModelId: entry.id.replace(/^jina-ai\//, '') }),
})
