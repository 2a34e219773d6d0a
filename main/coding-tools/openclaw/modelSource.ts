import { findOpenClawEndpoints, isOpenClawModel, toToolAddress } from '@shared/data/codingTool'
import {
  ENDPOINT_TYPE,
  type EndpointType,
  getRawModelId,
  isNonChatModel,
  isReasoningModel,
  isUniqueModelId,
  type Model,
  parseUniqueModelId,
} from '@shared/data/model'
import { CodeCli } from '@shared/data/preference'
import {
  isGeminiProvider,
  isOllamaProvider,
  matchesPreset,
  type Provider,
  resolveBaseURL,
} from '@shared/data/provider'

import { getExtraHeaders, resolveEffectiveEndpoint } from '../../ai/providers/endpoints'
import { modelService } from '../../data/model/ModelService'
import { providerService } from '../../data/provider/ProviderService'

/** A service as OpenClaw's settings describe it. */
export interface OpenClawProvider {
  baseUrl: string
  apiKey: string
  api: (typeof OPENCLAW_API_TYPES)[keyof typeof OPENCLAW_API_TYPES]
  headers?: Record<string, string>
  models: OpenClawModel[]
}

export interface OpenClawModel {
  id: string
  name: string
  contextWindow?: number
  maxTokens?: number
  reasoning?: true
  input?: ('text' | 'image')[]
  /** US dollars per million tokens. */
  cost?: { input: number; output: number; cacheRead?: number; cacheWrite?: number }
}

/** OpenClaw's names for the languages of services. */
export const OPENCLAW_API_TYPES = {
  ANTHROPIC_MESSAGES: 'anthropic-messages',
  OPENAI_RESPONSES: 'openai-responses',
  OPENAI_COMPLETIONS: 'openai-completions',
} as const

/** Servers on one's own computer take any key, but OpenClaw wants one. */
const PLACEHOLDER_KEY = 'local'

/** The chosen model, with its provider and all that OpenClaw can use there beside it. */
export function resolveSyncConfig(uniqueModelId: string): {
  provider: OpenClawProvider
  primaryModel: OpenClawModel
} {
  if (!isUniqueModelId(uniqueModelId)) throw new Error('Invalid OpenClaw model selection')
  const { providerId, modelId } = parseUniqueModelId(uniqueModelId)
  const provider = providerService.getByProviderId(providerId)
  const model = modelService.getByKey(providerId, modelId)
  if (isNonChatModel(model)) throw new Error('Selected OpenClaw model must support chat')
  const endpoint = findEndpoint(provider, model)
  if (!endpoint) throw new Error(`OpenClaw can't use models of ${provider.name}`)
  if (!endpoint.baseUrl)
    throw new Error(`Provider ${providerId} has no API host configured for ${endpoint.type}`)

  const others = modelService
    .list({ providerId, enabled: true })
    .filter(
      (other) => isOpenClawModel(provider, other) && findEndpoint(provider, other)?.type === endpoint.type,
    )
  const primaryModel = toOpenClawModel(model)
  const headers = getExtraHeaders(provider)
  return {
    provider: {
      baseUrl: formatBaseUrl(provider, endpoint),
      apiKey: findApiKey(provider),
      api: determineApiType(endpoint.type),
      ...(Object.keys(headers).length > 0 && { headers }),
      models: [primaryModel, ...others.filter(({ id }) => id !== model.id).map(toOpenClawModel)],
    },
    primaryModel,
  }
}

function findApiKey(provider: Provider): string {
  const found = providerService.getApiKeys(provider.id, { enabled: true }).find(({ key }) => key)
  if (found) return found.key
  if (provider.authOptional || isOllamaProvider(provider)) return PLACEHOLDER_KEY
  throw new Error(`${provider.name} has no API key`)
}

// ---- where the service is reached ---------------------------------------------------------------------------------

interface Endpoint {
  type: EndpointType
  /** As the person has entered it. */
  baseUrl: string
}

function findEndpoint(provider: Provider, model: Model): Endpoint | undefined {
  const endpointTypes = findOpenClawEndpoints(provider, model)
  if (endpointTypes.length === 0) return undefined
  const { endpointType = endpointTypes[0]!, baseUrl } = resolveEffectiveEndpoint(provider, {
    ...model,
    // A model without a list of its own may be served in another language than the rest.
    ...(model.endpointTypes?.length && { endpointTypes }),
  })
  return { type: endpointType, baseUrl }
}

export function determineApiType(endpointType: EndpointType): OpenClawProvider['api'] {
  if (endpointType === ENDPOINT_TYPE.ANTHROPIC_MESSAGES) return OPENCLAW_API_TYPES.ANTHROPIC_MESSAGES
  if (endpointType === ENDPOINT_TYPE.OPENAI_RESPONSES) return OPENCLAW_API_TYPES.OPENAI_RESPONSES
  return OPENCLAW_API_TYPES.OPENAI_COMPLETIONS
}

const formatBaseUrl = (provider: Provider, { type, baseUrl }: Endpoint): string =>
  type === ENDPOINT_TYPE.ANTHROPIC_MESSAGES
    ? toToolAddress(CodeCli.CLAUDE_CODE, baseUrl) // Both add the version themselves.
    : formatOpenAIUrl(provider, baseUrl, type)

/** Where a provider speaks as OpenAI does. */
export function formatOpenAIUrl(
  provider: Pick<Provider, 'id' | 'presetProviderId'>,
  baseUrl: string,
  type: EndpointType = ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS,
): string {
  const host = baseUrl.trim().replace(/\/+$/, '')
  // Each has a language of its own at the address that is entered, and OpenAI's beside it.
  if (isOllamaProvider(provider)) return toToolAddress(CodeCli.OPENCLAW, host.replace(/\/(?:api|v1)$/, ''))
  if (isGeminiProvider(provider) && /^https:\/\/generativelanguage\.googleapis\.com(\/|$)/.test(host))
    return 'https://generativelanguage.googleapis.com/v1beta/openai'
  if (matchesPreset(provider, 'gateway') && /\/v\d+\/ai$/.test(host))
    return host.replace(/\/v\d+\/ai$/, '/v1')
  // The mark says that the version has been seen to.
  return toToolAddress(CodeCli.OPENCLAW, `${resolveBaseURL(host, provider, type).baseURL}#`)
}

// ---- models -------------------------------------------------------------------------------------------------------

export function toOpenClawModel(model: Model): OpenClawModel {
  const { contextWindow, maxOutputTokens, inputModalities = [] } = model
  const input = inputModalities.filter((kind) => kind === 'text' || kind === 'image')
  const cost = toOpenClawCost(model)
  const id = getRawModelId(model)
  return {
    id,
    name: model.name || id,
    ...(contextWindow && { contextWindow }),
    ...(maxOutputTokens && { maxTokens: maxOutputTokens }),
    ...(isReasoningModel(model) && { reasoning: true }),
    ...(input.length > 0 && { input }),
    ...(cost && { cost }),
  }
}

export function toOpenClawCost({ pricing }: Pick<Model, 'pricing'>): OpenClawModel['cost'] {
  const dollars = (tier: NonNullable<Model['pricing']>['input'] | undefined) =>
    tier && (tier.currency ?? 'USD') === 'USD' ? tier.perMillionTokens : null
  const [input, output] = [dollars(pricing?.input), dollars(pricing?.output)]
  if (input === null || output === null) return undefined
  const [cacheRead, cacheWrite] = [dollars(pricing?.cacheRead), dollars(pricing?.cacheWrite)]
  return {
    input,
    output,
    ...(cacheRead !== null && { cacheRead }),
    ...(cacheWrite !== null && { cacheWrite }),
  }
}
