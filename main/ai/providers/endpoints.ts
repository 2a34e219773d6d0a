import {
  callsToolsOverResponses,
  CHAT_ENDPOINT_TYPES,
  ENDPOINT_TYPE,
  traitsOf,
  type EndpointType,
  type Model,
} from '@shared/data/model'
import { getEndpointUrl, matchesPreset, type Provider } from '@shared/data/provider'
import { KnownError } from '@shared/errors/failureKinds'

import { allExtensions } from './extensions/core'
import type { ProviderExtension } from './extensions/ProviderExtension'
import { resolveGatewayRoute } from './gatewayRoutes'
import type { ResolvedEndpoint } from './providerSettings'

/** Which wire API a call uses, where it stands, and which extension speaks it. */
export function resolveEffectiveEndpoint(
  provider: Provider,
  model: Pick<Model, 'id' | 'endpointTypes'> & { apiModelId?: string },
): ResolvedEndpoint {
  const route = resolveGatewayRoute(provider, model)
  const { endpointTypes: offered = [] } = model
  const wanted =
    callsToolsOverResponses(model) && offered.find((type) => type === ENDPOINT_TYPE.OPENAI_RESPONSES)
  const endpointType = (wanted || offered[0]) ?? route?.endpointType ?? provider.defaultChatEndpoint
  return {
    endpointType,
    baseUrl: getBaseUrl(provider, endpointType),
    ...(route && route.endpointType === endpointType && { providerOptionsKey: route.providerOptionsKey }),
  }
}

type Endpoints = Pick<Provider, 'endpointConfigs' | 'defaultChatEndpoint'>

/** The address for an endpoint type as the user typed it; one of another type when it has none of its own. */
export function getBaseUrl(provider: Endpoints, preferred?: EndpointType): string {
  const configs = provider.endpointConfigs ?? {}
  const order = [
    preferred,
    provider.defaultChatEndpoint,
    ...CHAT_ENDPOINT_TYPES,
    ...(Object.keys(configs) as EndpointType[]),
  ]
  const type = order.find((candidate) => candidate && configs[candidate]?.baseUrl)
  return (type && getEndpointUrl(configs[type])) ?? ''
}

/** Pages have words of their own for it. */
export const missingAddress = ({ name }: Pick<Provider, 'name'>): Error =>
  new KnownError(
    'provider_address_missing',
    `${name} has no address yet. Enter its API host in the provider settings.`,
  )

/** Headers that the user added to every request of the provider. */
export function getExtraHeaders(
  provider: Pick<Provider, 'id' | 'presetProviderId' | 'settings'>,
): Record<string, string> {
  const headers = { ...provider.settings.extraHeaders }
  if (!matchesPreset(provider, 'radeon-cloud')) return headers
  const others = Object.entries(headers).filter(([name]) => name.toLowerCase() !== 'x-source')
  return { ...Object.fromEntries(others), 'X-Source': 'zentri-studio' }
}

/** Every id under which an extension can be named → its canonical id. */
export function buildAppProviderIds(extensions: readonly ProviderExtension[]): Record<string, string> {
  const ids: Record<string, string> = {}
  for (const { config } of extensions) {
    ids[config.name] = config.name
    for (const alias of config.aliases ?? []) ids[alias] = config.name
    for (const { suffix } of config.variants ?? []) {
      const id = `${config.name}-${suffix}`
      ids[id] = id
    }
  }
  return ids
}
const appProviderIds: Readonly<Record<string, string>> = buildAppProviderIds(allExtensions)

/** The mode of an extension that serves the endpoint type, if it has one for it. */
function resolveProviderVariant(baseId: string, endpointType?: EndpointType): string {
  const suffix = traitsOf(endpointType).variant
  return (suffix && appProviderIds[`${baseId}-${suffix}`]) || baseId
}

/** Whoever has no extension of its own speaks as OpenAI does. */
export function resolveAiSdkProviderId(provider: Endpoints, endpointType?: EndpointType): string {
  const family = endpointType && provider.endpointConfigs?.[endpointType]?.adapterFamily
  const id = family && Object.hasOwn(appProviderIds, family) && appProviderIds[family]
  return id ? resolveProviderVariant(id, endpointType) : 'openai-compatible'
}

const OPTIONS_KEYS: Record<string, string> = {
  'openai-chat': 'openai',
  azure: 'openai',
  'azure-responses': 'openai',
  'azure-anthropic': 'anthropic',
  'google-vertex': 'vertex',
  'google-vertex-anthropic': 'vertex',
  'google-vertex-maas': 'vertex',
  'xai-responses': 'xai',
}
const GATEWAYS = ['zentriin', 'zentriin-chat', 'newapi', 'aihubmix', 'dmxapi', 'gateway']

/** Under which name the SDK looks for a call's provider options. */
export function resolveProviderOptionsKey(
  sdkProviderId: string,
  context: {
    actualProviderId?: string
    endpointType?: EndpointType
    gatewayProviderOptionsKey?: string
  } = {},
): string {
  const { actualProviderId, endpointType, gatewayProviderOptionsKey } = context
  if (gatewayProviderOptionsKey) return gatewayProviderOptionsKey
  if (sdkProviderId.endsWith('openai-compatible')) return actualProviderId ?? sdkProviderId
  if (GATEWAYS.includes(sdkProviderId)) return traitsOf(endpointType).gatewayOptionsKey ?? sdkProviderId
  return OPTIONS_KEYS[sdkProviderId] ?? sdkProviderId
}
