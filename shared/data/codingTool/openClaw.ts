import { ENDPOINT_TYPE, type EndpointType, isNonChatModel, type Model } from '../model'
import { getPrimaryEndpoint, isGeminiProvider, isZentriAIProvider, type Provider } from '../provider'

/** API formats that OpenClaw supports; Ollama serves OpenAI's beside its own. */
const ENDPOINTS: readonly EndpointType[] = [
  ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS,
  ENDPOINT_TYPE.OPENAI_RESPONSES,
  ENDPOINT_TYPE.ANTHROPIC_MESSAGES,
  ENDPOINT_TYPE.OLLAMA_CHAT,
]

/** API formats in which OpenClaw can reach a model, the best first; empty when it can't. */
export function findOpenClawEndpoints(
  provider: Provider,
  model: Pick<Model, 'endpointTypes'>,
): EndpointType[] {
  const { authType, authMethods = ['api-key'] } = provider
  // OpenClaw is configured with an API key, since the token of a sign-in expires after an hour.
  const isByKey = authType === 'api-key' && authMethods.includes('api-key')
  if (!provider.isEnabled || !isByKey || isZentriAIProvider(provider)) return []
  const types = model.endpointTypes?.length ? model.endpointTypes : [getPrimaryEndpoint(provider)]
  // Google serves OpenAI's API format beside its own.
  const known = isGeminiProvider(provider) ? [...ENDPOINTS, ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT] : ENDPOINTS
  return types.filter((type) => known.includes(type))
}

export const isOpenClawModel = (provider: Provider, model: Model): boolean =>
  !model.isHidden && !isNonChatModel(model) && findOpenClawEndpoints(provider, model).length > 0
