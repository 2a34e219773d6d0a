import { traitsOf, type EndpointType } from '../model/endpointType'
import { formatApiHost, formatOllamaApiHost } from './apiHost'
import { isGeminiProvider, isNewApiProvider, isOllamaProvider } from './predicates'
import type { Provider } from './provider'
import { ZENTRIAI_PROVIDER_ID } from './zentriai'

/**
 * Address for the requests of an endpoint. The user enters a host, and the API version is added to it; a host that ends
 * in "#" is used as it is, and may contain the endpoint's path as well.
 */
export function resolveBaseURL(
  baseUrl: string,
  provider: ProviderIdentity,
  endpointType?: EndpointType,
): { baseURL: string; endpoint: string } {
  if (!isVerbatim(baseUrl)) {
    return { baseURL: formatBaseURL(withoutEndpointPath(baseUrl), provider, endpointType), endpoint: '' }
  }
  const { baseURL, endpoint } = routeToEndpoint(baseUrl)
  // Gemini's URLs contain the model before the method, and the SDK inserts the requested one.
  return {
    baseURL: endpoint.endsWith('Content') ? baseURL.replace(/\/models\/[^/]+$/, '') : baseURL,
    endpoint,
  }
}

type ProviderIdentity = Pick<Provider, 'id' | 'presetProviderId'>

/**
 * Removes the path of an endpoint, since users also paste whole URLs: "https://host/v1/chat/completions" becomes
 * "https://host/v1".
 */
export const withoutEndpointPath = (baseUrl: string): string =>
  withoutTrailingSlashes(baseUrl.trim()).replace(
    /(?<=[^/])\/(?:(?:chat\/)?completions|responses|messages|embeddings|rerank|images\/(?:generations|edits)|models\/[^/]+:\w+)$/,
    '',
  )

export const isVerbatim = (baseUrl: string): boolean => baseUrl.trimEnd().endsWith('#')

const UNVERSIONED = new Set([
  'copilot',
  'github',
  ZENTRIAI_PROVIDER_ID,
  'perplexity',
  'azure-openai',
  // Bedrock's URLs have the model right after the host.
  'aws-bedrock',
])

export function formatBaseURL(
  baseUrl: string,
  provider: ProviderIdentity,
  endpointType?: EndpointType,
): string {
  if (!baseUrl) return ''
  if (isVerbatim(baseUrl)) return formatApiHost(baseUrl)
  if (isNewApiProvider(provider)) return formatNewApiHost(baseUrl, endpointType)
  const { adapterFamily, apiVersion } = traitsOf(endpointType)
  if (adapterFamily === 'ollama') return formatOllamaApiHost(baseUrl)
  if (apiVersion) return formatApiHost(baseUrl, true, apiVersion)
  if (isOllamaProvider(provider)) return formatOllamaApiHost(baseUrl)
  if (isGeminiProvider(provider)) return formatApiHost(baseUrl, true, 'v1beta')
  const isVersioned = !UNVERSIONED.has(provider.id) && !UNVERSIONED.has(provider.presetProviderId ?? '')
  return formatApiHost(baseUrl, isVersioned)
}

/**
 * Address of a New API server. The user enters one host, with or without a version, but each API has a version of its
 * own.
 */
export function formatNewApiHost(baseUrl: string, endpointType?: EndpointType): string {
  const host = baseUrl.trim().replace(/(?:\/v1(?:beta)?)?\/*$/, '')
  return formatApiHost(host, true, traitsOf(endpointType).apiVersion)
}

/** Address of an Azure resource, from any of the longer ones that the portal shows. */
export function formatAzureBaseURL(baseURL: string, isAnthropic: boolean): string {
  const resource = baseURL.replace(/(?:\/openai|\/anthropic)?(?:\/v1)?\/*$/, '')
  if (!resource) return ''
  return isAnthropic ? `${resource}/anthropic/v1` : `${resource}/openai`
}

/** Addresses of all endpoints that have one. */
export const buildEndpointBaseURLs = (
  provider: ProviderIdentity & Pick<Provider, 'endpointConfigs'>,
): Partial<Record<EndpointType, string>> =>
  Object.fromEntries(
    Object.entries(provider.endpointConfigs ?? {}).flatMap(([type, config]) =>
      config?.baseUrl ? [[type, resolveBaseURL(config.baseUrl, provider, type as EndpointType).baseURL]] : [],
    ),
  )

const ENDPOINT_PATHS = [
  'chat/completions',
  'responses',
  'messages',
  'generateContent',
  'streamGenerateContent',
  'images/generations',
  'images/edits',
  'predict',
]

/** Splits an address into base URL and endpoint path. Only one that ends in "#" may contain a path. */
export function routeToEndpoint(apiHost: string): { baseURL: string; endpoint: string } {
  const host = apiHost.trim()
  const typed = host.endsWith('#') ? host.slice(0, -1) : undefined
  const endpoint = typed && ENDPOINT_PATHS.find((path) => typed.endsWith(path))
  if (!endpoint) return { baseURL: withoutTrailingSlashes(typed ?? host), endpoint: '' }
  const base = withoutTrailingSlashes(typed.slice(0, -endpoint.length))
  return { baseURL: base.replace(/:$/, ''), endpoint }
}

export const withoutTrailingSlashes = (url: string): string => url.replace(/\/+$/, '')
