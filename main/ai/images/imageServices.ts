import type { Model } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'

import { resolveAiSdkProviderId, resolveEffectiveEndpoint } from '../providers/endpoints'
import { hasImageTransport } from '../providers/images/transports'

/**
 * Which service makes the pictures of a model as tasks. Whoever wants to know asks here, so that all hear the same.
 * Image endpoints that aren't listed belong to the service that chats.
 */
export function findImageService(provider: Provider, model: Model): string | undefined {
  const { endpointType } = resolveEffectiveEndpoint(provider, model)
  const isListed = endpointType && provider.endpointConfigs?.[endpointType]
  const id = resolveAiSdkProviderId(provider, isListed ? endpointType : provider.defaultChatEndpoint)
  return hasImageTransport(id) ? id : undefined
}
