import { providerApi } from '@shared/data/api/providers'
import { type AuthConfig, maskApiKey, type Provider } from '@shared/data/provider'

import { implementApi } from '../api/implementApi'
import { providerRegistryService } from './ProviderRegistryService'
import { providerService } from './ProviderService'

export const providerHandlers = implementApi(providerApi, {
  '/providers': {
    GET: ({ query }) => providerService.list(query).map(maskHeaders),
    POST: ({ body }) => providerService.create(body),
  },
  '/providers/order:batch': { PATCH: ({ body }) => providerService.reorder(body.moves) },
  '/providers/:providerId': {
    GET: ({ params }) => providerService.getByProviderId(params.providerId),
    PATCH: ({ params, body }) => providerService.updateKeepingSecrets(params.providerId, body),
    DELETE: ({ params }) => providerService.delete(params.providerId),
  },
  '/providers/:id/order': { PATCH: ({ params, body }) => providerService.move(params.id, body) },
  '/providers/:providerId/api-keys': {
    GET: ({ params, query }) => ({ keys: providerService.getApiKeys(params.providerId, query) }),
    POST: ({ params, body }) => providerService.addApiKey(params.providerId, body.key, body.label),
    PUT: ({ params, body }) => providerService.replaceApiKeys(params.providerId, body.keys),
  },
  '/providers/:providerId/api-keys/:keyId': {
    PATCH: ({ params, body }) => providerService.updateApiKey(params.providerId, params.keyId, body),
    DELETE: ({ params }) => providerService.deleteApiKey(params.providerId, params.keyId),
  },
  '/providers/:providerId/auth-config': {
    GET: ({ params }) => withoutTokens(providerService.getAuthConfig(params.providerId)),
  },
  '/providers/:providerId/preset': {
    GET: ({ params, query }) => {
      const { id, presetProviderId } = providerService.getByProviderId(params.providerId)
      return providerRegistryService.getProviderPreset(id, query.fields ?? [], presetProviderId ?? null)
    },
  },
})

/** Extra headers may hold keys. Who lists providers edits none, so the list shows them masked. */
function maskHeaders(provider: Provider): Provider {
  const { extraHeaders } = provider.settings
  if (!extraHeaders) return provider
  const masked = Object.entries(extraHeaders).map(([name, value]) => [name, maskApiKey(value)])
  return { ...provider, settings: { ...provider.settings, extraHeaders: Object.fromEntries(masked) } }
}

function withoutTokens(config: AuthConfig | null): AuthConfig | null {
  if (config?.type !== 'oauth') return config
  const { type, clientId, accountId, expiresAt } = config
  return { type, clientId, accountId, expiresAt }
}
