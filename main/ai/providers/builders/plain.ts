import { ENDPOINT_TYPE } from '@shared/data/model'
import { matchesPreset, type Provider } from '@shared/data/provider'

import { createCustomParamsFetch } from '../../requests/customParamsFetch'
import { arkFetch, dashScopeFetch, voyageFetch } from '../fetch/bodyRewrites'
import { customFetch } from '../fetch/customFetch'
import { zentriAiFetch } from '../fetch/signature'
import { getRequestHeaders, mergeHeaders } from '../requestHeaders'
import { type BuilderContext, type BuiltConfig, built } from './context'

/** Providers with a key and an address. */

export function buildOpenAICompatibleConfig(context: BuilderContext): BuiltConfig {
  const { actualProvider, baseConfig } = context
  return built(context, 'openai-compatible', {
    ...baseConfig,
    ...keepLoaded(actualProvider),
    ...(matchesPreset(actualProvider, 'voyageai') && { fetch: voyageFetch }),
    headers: getRequestHeaders(actualProvider),
    name: actualProvider.id,
  })
}

/** LM Studio puts a model away when nobody has asked it for so many seconds. */
function keepLoaded(provider: Provider) {
  const { keepAliveTime: minutes } = provider.settings
  if (!minutes || !matchesPreset(provider, 'lmstudio')) return undefined
  return { fetch: createCustomParamsFetch(customFetch, { ttl: minutes * 60 }) }
}

/** Whoever has an extension of its own and needs nothing special. */
export function buildOwnConfig(context: BuilderContext): BuiltConfig {
  const { actualProvider, baseConfig, aiSdkProviderId } = context
  return built(context, aiSdkProviderId, {
    ...baseConfig,
    ...findBodyRewrite(context),
    headers: getRequestHeaders(actualProvider),
  })
}

function findBodyRewrite({ actualProvider, endpointType }: BuilderContext) {
  if (endpointType !== ENDPOINT_TYPE.OPENAI_RESPONSES) return undefined
  if (matchesPreset(actualProvider, 'dashscope')) return { fetch: dashScopeFetch }
  return matchesPreset(actualProvider, 'doubao') ? { fetch: arkFetch } : undefined
}

/** Requests are signed, so the service knows the program whoever uses it. */
export async function buildZentriAIConfig(context: BuilderContext): Promise<BuiltConfig> {
  const { providerId, endpoint, providerSettings } = buildOpenAICompatibleConfig(context)
  return { providerId, endpoint, providerSettings: { ...providerSettings, fetch: zentriAiFetch } }
}

export function buildOllamaConfig(context: BuilderContext): BuiltConfig {
  const { actualProvider, baseConfig } = context
  const authorization = baseConfig.apiKey && { Authorization: `Bearer ${baseConfig.apiKey}` }
  return built(context, 'ollama', {
    ...baseConfig,
    headers: mergeHeaders(getRequestHeaders(actualProvider), authorization || {}),
  })
}
