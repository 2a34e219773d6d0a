import { ENDPOINT_TYPE, type EndpointType } from '@shared/data/model'
import {
  formatApiHost,
  formatOllamaApiHost,
  isGeminiProvider,
  isOllamaProvider,
  type Provider,
  ZENTRIAI_PROVIDER_ID,
} from '@shared/data/provider'

import { routeToEndpoint } from './endpoints'

/**
 * Where the requests of an endpoint go. The user types a host, and the version of the API is added to it; a host
 * that ends in "#" is taken as it stands, and may name the endpoint's path as well.
 */
export function resolveBaseURL(
  baseUrl: string,
  provider: ProviderIdentity,
  endpointType?: EndpointType,
): { baseURL: string; endpoint: string } {
  if (!isVerbatim(baseUrl)) return { baseURL: formatBaseURL(baseUrl, provider, endpointType), endpoint: '' }
  const { baseURL, endpoint } = routeToEndpoint(baseUrl)
  // Gemini's address names the model before the method, and the SDK puts the called one there.
  return {
    baseURL: endpoint.endsWith('Content') ? baseURL.replace(/\/models\/[^/]+$/, '') : baseURL,
    endpoint,
  }
}

type ProviderIdentity = Pick<Provider, 'id' | 'presetProviderId'>

export const isVerbatim = (baseUrl: string): boolean => baseUrl.trimEnd().endsWith('#')

const UNVERSIONED = new Set([
  'copilot',
  'github',
  ZENTRIAI_PROVIDER_ID,
  'perplexity',
  'newapi',
  'new-api',
  'azure-openai',
  // Bedrock's addresses name the model right after the host.
  'aws-bedrock',
])

export function formatBaseURL(
  baseUrl: string,
  provider: ProviderIdentity,
  endpointType?: EndpointType,
): string {
  if (!baseUrl) return ''
  if (isVerbatim(baseUrl)) return formatApiHost(baseUrl)
  const isOllamaEndpoint =
    endpointType === ENDPOINT_TYPE.OLLAMA_CHAT || endpointType === ENDPOINT_TYPE.OLLAMA_GENERATE
  if (isOllamaEndpoint) return formatOllamaApiHost(baseUrl)
  if (endpointType === ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT) return formatApiHost(baseUrl, true, 'v1beta')
  if (isOllamaProvider(provider)) return formatOllamaApiHost(baseUrl)
  if (isGeminiProvider(provider)) return formatApiHost(baseUrl, true, 'v1beta')
  const isVersioned = !UNVERSIONED.has(provider.id) && !UNVERSIONED.has(provider.presetProviderId ?? '')
  return formatApiHost(baseUrl, isVersioned)
}

/** Of every endpoint that has an address. */
export const buildEndpointBaseURLs = (
  provider: ProviderIdentity & Pick<Provider, 'endpointConfigs'>,
): Partial<Record<EndpointType, string>> =>
  Object.fromEntries(
    Object.entries(provider.endpointConfigs ?? {}).flatMap(([type, config]) =>
      config?.baseUrl ? [[type, resolveBaseURL(config.baseUrl, provider, type as EndpointType).baseURL]] : [],
    ),
  )
