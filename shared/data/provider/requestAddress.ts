import { traitsOf, type EndpointType } from '../model/endpointType'
import { formatApiHost, formatOllamaApiHost } from './apiHost'
import { isGeminiProvider, isNewApiProvider, isOllamaProvider } from './predicates'
import type { Provider } from './provider'
import { ZENTRIAI_PROVIDER_ID } from './zentriai'

/**
 * Where the requests of an endpoint go. The user types a host, and the version of the API is added to it; a host
 * that ends in "#" is taken as it stands, and may name the endpoint's path as well.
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
  // Gemini's address names the model before the method, and the SDK puts the called one there.
  return {
    baseURL: endpoint.endsWith('Content') ? baseURL.replace(/\/models\/[^/]+$/, '') : baseURL,
    endpoint,
  }
}

type ProviderIdentity = Pick<Provider, 'id' | 'presetProviderId'>

/** People also paste the whole address of an endpoint: "https://host/v1/chat/completions" is "https://host/v1". */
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
  if (isNewApiProvider(provider)) return formatNewApiHost(baseUrl, endpointType)
  const { adapterFamily, apiVersion } = traitsOf(endpointType)
  if (adapterFamily === 'ollama') return formatOllamaApiHost(baseUrl)
  if (apiVersion) return formatApiHost(baseUrl, true, apiVersion)
  if (isOllamaProvider(provider)) return formatOllamaApiHost(baseUrl)
  if (isGeminiProvider(provider)) return formatApiHost(baseUrl, true, 'v1beta')
  const isVersioned = !UNVERSIONED.has(provider.id) && !UNVERSIONED.has(provider.presetProviderId ?? '')
  return formatApiHost(baseUrl, isVersioned)
}

/** The user types one host, with or without a version; APIs have versions of their own. */
export function formatNewApiHost(baseUrl: string, endpointType?: EndpointType): string {
  const host = baseUrl.trim().replace(/(?:\/v1(?:beta)?)?\/*$/, '')
  return formatApiHost(host, true, traitsOf(endpointType).apiVersion)
}

/** People copy the address of their resource, or any of the longer ones that the portal shows. */
export function formatAzureBaseURL(baseURL: string, isAnthropic: boolean): string {
  const resource = baseURL.replace(/(?:\/openai|\/anthropic)?(?:\/v1)?\/*$/, '')
  if (!resource) return ''
  return isAnthropic ? `${resource}/anthropic/v1` : `${resource}/openai`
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

/** A host that ends in "#" is used as typed, with the path of its endpoint. */
export function routeToEndpoint(apiHost: string): { baseURL: string; endpoint: string } {
  const host = apiHost.trim()
  const typed = host.endsWith('#') ? host.slice(0, -1) : undefined
  const endpoint = typed && ENDPOINT_PATHS.find((path) => typed.endsWith(path))
  if (!endpoint) return { baseURL: withoutTrailingSlashes(typed ?? host), endpoint: '' }
  const base = withoutTrailingSlashes(typed.slice(0, -endpoint.length))
  return { baseURL: base.replace(/:$/, ''), endpoint }
}

export const withoutTrailingSlashes = (url: string): string => url.replace(/\/+$/, '')
