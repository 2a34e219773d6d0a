import { ENDPOINT_TYPE, type EndpointType, isNonChatModel, type Model } from '../model'
import { getPrimaryEndpoint, isGeminiProvider, isZentriAIProvider, type Provider } from '../provider'

/** The languages of services that OpenClaw speaks; Ollama serves OpenAI's beside its own. */
const ENDPOINTS: readonly EndpointType[] = [
  ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS,
  ENDPOINT_TYPE.OPENAI_RESPONSES,
  ENDPOINT_TYPE.ANTHROPIC_MESSAGES,
  ENDPOINT_TYPE.OLLAMA_CHAT,
]

/** In which of them it reaches a model, the best first. Empty: in none. */
export function findOpenClawEndpoints(
  provider: Provider,
  model: Pick<Model, 'endpointTypes'>,
): EndpointType[] {
  const { authType, authMethods = ['api-key'] } = provider
  // It gets a key and an address: a sign-in ends after an hour.
  const isByKey = authType === 'api-key' && authMethods.includes('api-key')
  if (!provider.isEnabled || !isByKey || isZentriAIProvider(provider)) return []
  const types = model.endpointTypes?.length ? model.endpointTypes : [getPrimaryEndpoint(provider)]
  // Google serves OpenAI's language beside its own, too.
  const known = isGeminiProvider(provider) ? [...ENDPOINTS, ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT] : ENDPOINTS
  return types.filter((type) => known.includes(type))
}

export const isOpenClawModel = (provider: Provider, model: Model): boolean =>
  !model.isHidden && !isNonChatModel(model) && findOpenClawEndpoints(provider, model).length > 0
