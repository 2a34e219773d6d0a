import { ENDPOINT_TYPE, traitsOf, type EndpointType } from '@shared/data/model'
import {
  type AuthConfig,
  formatApiHost,
  formatAzureBaseURL,
  isAzureOpenAIProvider,
  isVertexProvider,
  type Provider,
  resolveBaseURL,
} from '@shared/data/provider'

const VERTEX_HOST = 'aiplatform.googleapis.com'

export function formatVertexApiHost({
  apiHost,
  project,
  location,
}: {
  apiHost: string
  project: string
  location: string
}): string {
  const host = apiHost.trim().replace(/\/$/, '')
  if (host && !host.endsWith(VERTEX_HOST)) return formatApiHost(host)
  const server = location === 'global' ? VERTEX_HOST : `${location}-${VERTEX_HOST}`
  return `${formatApiHost(`https://${server}`)}/projects/${project}/locations/${location}`
}

function getPath({ id, presetProviderId, settings }: Provider, endpoint: EndpointType): string {
  if (id === 'gateway') return '/language-model'
  if (isAzureOpenAIProvider({ id, presetProviderId })) {
    const isNewest = ['preview', 'v1'].includes(settings.apiVersion ?? '')
    return `/v1/${isNewest ? 'responses' : 'chat/completions'}?apiVersion=v1`
  }
  return traitsOf(endpoint).path ?? ''
}

interface HostEndpoints {
  provider: Provider
  authConfig?: AuthConfig | null
  primaryEndpoint: EndpointType
  apiHost: string
  anthropicApiHost: string
  providerAnthropicHost: string
}

/** The addresses that requests will reach with the hosts that are typed. */
export function buildHostEndpointPreviews({
  provider,
  authConfig,
  primaryEndpoint,
  apiHost,
  anthropicApiHost,
  providerAnthropicHost,
}: HostEndpoints): { hostPreview: string; anthropicHostPreview: string } {
  const isAnthropic = primaryEndpoint === ENDPOINT_TYPE.ANTHROPIC_MESSAGES
  return {
    hostPreview: preview(provider, primaryEndpoint, (isAnthropic && anthropicApiHost) || apiHost, authConfig),
    anthropicHostPreview: preview(
      provider,
      ENDPOINT_TYPE.ANTHROPIC_MESSAGES,
      anthropicApiHost || providerAnthropicHost,
    ),
  }
}

function preview(
  provider: Provider,
  endpoint: EndpointType,
  host: string,
  authConfig?: AuthConfig | null,
): string {
  if (isVertexProvider(provider) && (!traitsOf(endpoint).path || !host)) {
    const { project = '', location = '' } = authConfig?.type === 'iam-gcp' ? authConfig : {}
    if (!host && !(project && location)) return ''
    return `${formatVertexApiHost({ apiHost: host, project, location })}/publishers/google`
  }
  const { baseURL, endpoint: typedPath } = isAzureOpenAIProvider(provider)
    ? { baseURL: formatAzureBaseURL(host.trim(), false), endpoint: '' }
    : resolveBaseURL(host, provider, endpoint)
  // A host that ends in "#" may name the path, too.
  return baseURL && baseURL + (typedPath ? `/${typedPath}` : getPath(provider, endpoint))
}
