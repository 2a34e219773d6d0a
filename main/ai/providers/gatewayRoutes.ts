import {
  callsToolsOverResponses,
  ENDPOINT_TYPE,
  type EndpointType,
  getRawModelId,
  isOpenAIModel,
  isOpenAIWebSearchChatCompletionOnlyModel,
  type Model,
} from '@shared/data/model'
import { matchesPreset, type Provider } from '@shared/data/provider'

/** How a gateway serves one model: over which API, and whose provider options that takes. */
interface GatewayRoute {
  endpointType: EndpointType
  providerOptionsKey: string
}

type Named = Pick<Model, 'id'> & { apiModelId?: string }
type Routed = Pick<Provider, 'id' | 'presetProviderId' | 'endpointConfigs' | 'defaultChatEndpoint'>

/**
 * A gateway serves each model best over the API of its maker, which the model's id tells. One whose chat the user
 * moved to another host is asked there, the common way.
 */
export function resolveGatewayRoute(provider: Routed, model: Named): GatewayRoute | undefined {
  const { endpointConfigs = {}, defaultChatEndpoint } = provider
  const route = findRoute(provider, model)
  const config = route && endpointConfigs[route.endpointType]
  const usual = defaultChatEndpoint && endpointConfigs[defaultChatEndpoint]
  return config && hostOf(config.baseUrl ?? usual?.baseUrl) === hostOf(usual?.baseUrl) ? route : undefined
}

const hostOf = (url = '') => URL.parse(url)?.host

const ANTHROPIC = { endpointType: ENDPOINT_TYPE.ANTHROPIC_MESSAGES, providerOptionsKey: 'anthropic' }
const GOOGLE = { endpointType: ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT, providerOptionsKey: 'google' }
const OPENAI = { endpointType: ENDPOINT_TYPE.OPENAI_RESPONSES, providerOptionsKey: 'openai' }

function findRoute(provider: Routed, model: Named): GatewayRoute | undefined {
  const modelId = getRawModelId(model).toLowerCase()
  if (matchesPreset(provider, 'aihubmix')) {
    if (modelId.startsWith('claude')) return ANTHROPIC
    if (/^(?:gemini|imagen)(?!.*(?:no-think|-search)$)(?!.*embedding)/.test(modelId)) return GOOGLE
    return isOpenAIModel(model) && !isOpenAIWebSearchChatCompletionOnlyModel(model) ? OPENAI : undefined
  }
  // Google and Microsoft pass Claude on over its own API.
  if (modelId.startsWith('claude')) {
    if (matchesPreset(provider, 'azure-openai')) return ANTHROPIC
    if (matchesPreset(provider, 'vertexai')) return { ...ANTHROPIC, providerOptionsKey: 'vertex' }
  }
  const isOpenAIPassedOn = (['azure-openai', 'copilot', 'opencode'] as const).some((preset) =>
    matchesPreset(provider, preset),
  )
  if (isOpenAIPassedOn && callsToolsOverResponses(model)) return OPENAI
  // Copilot's list says so since; models that were added before know nothing of it.
  if (matchesPreset(provider, 'copilot') && /^gpt-5\.[13]-codex/.test(modelId)) return OPENAI
  const maker = /^(anthropic|google|openai|xai)\//.exec(modelId)?.[1]
  if (!maker) return undefined
  if (matchesPreset(provider, 'zentriin')) return { anthropic: ANTHROPIC, google: GOOGLE }[maker]
  // It hands each maker's options through on its one endpoint.
  return matchesPreset(provider, 'gateway') && provider.defaultChatEndpoint
    ? { endpointType: provider.defaultChatEndpoint, providerOptionsKey: maker }
    : undefined
}
