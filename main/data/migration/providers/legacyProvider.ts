import { CHAT_ENDPOINT_TYPES, type EndpointType } from '@shared/data/model'
import {
  type ApiFeatures,
  type ApiKeyEntry,
  type AuthConfig,
  type EndpointConfigs,
  formatBaseURL,
  type ProviderSettings,
  ProviderSettingsSchema,
} from '@shared/data/provider'
import { isRecord } from '@shared/utils/isRecord'
import { presentOrNone, withoutAbsent } from '@shared/utils/withoutAbsent'
import { v4 } from 'uuid'

import { diffApiFeatures } from '../../provider/presetDifferences'
import { providerRegistryService } from '../../provider/ProviderRegistryService'
import type { NewProviderRow } from '../../provider/ProviderService'
import { keepValidFields } from '../keepValidFields'
import { readText } from '../legacyValues'
import { toEndpointType } from './legacyWords'

type LegacyRecord = Record<string, unknown>

interface Identity {
  providerId: string
  /** Null for a provider of the person's own making. */
  presetProviderId: string | null
}

/** A provider of the earlier generation as today's table holds it: with what differs from its preset. */
export function transformProvider(
  provider: LegacyRecord,
  settings: LegacyRecord,
  providerId: string,
): NewProviderRow {
  const identity = { providerId, presetProviderId: resolvePresetProviderId(provider, providerId) }
  const preset = providerRegistryService.getProviderDisplayMetadata(providerId, identity.presetProviderId)
  return {
    ...identity,
    name: readText(provider['name']) ?? providerId,
    ...buildEndpoints(provider, identity),
    apiKeys: buildProviderApiKeys(provider['apiKey']),
    authConfig: buildAuthConfig(provider, settings, identity),
    apiFeatures: diffApiFeatures(buildApiFeatures(provider), preset.apiFeatures),
    providerSettings: buildProviderSettings(provider, settings, identity),
    isEnabled: provider['enabled'] !== false,
  }
}

/** Those that come with the application, and others that work like one of them and like nobody else. */
function resolvePresetProviderId({ type }: LegacyRecord, providerId: string): string | null {
  if (providerRegistryService.isRegistryProvider(providerId)) return providerId
  return PECULIAR_TYPES.find((id) => id === type) ?? null
}

const PECULIAR_TYPES = ['azure-openai', 'aws-bedrock', 'vertexai', 'new-api', 'ollama', 'gateway']

// ---- addresses --------------------------------------------------------------------------------------------

/** Everything went to one address, but for what a service offers in Anthropic's language. */
function buildEndpoints(
  { type, apiHost, anthropicApiHost }: LegacyRecord,
  identity: Identity,
): Pick<NewProviderRow, 'endpointConfigs' | 'defaultChatEndpoint'> {
  const { providerId, presetProviderId } = identity
  const preset = providerRegistryService.resolveProviderPreset(providerId, presetProviderId, false)
  const shipped: EndpointConfigs = preset?.endpointConfigs ?? {}
  const spoken =
    CHAT_ENDPOINT_TYPES.find((chat) => chat === toEndpointType(type)) ?? 'openai-chat-completions'
  const main = preset?.defaultChatEndpoint ?? spoken
  const address = shipped[main]?.baseUrl
  /** Nobody knows any more what was shipped then: what leads where the preset leads is no choice of the person's. */
  const toOwnAddress = (url: unknown, endpoint: EndpointType) => {
    const format = (host = '') =>
      formatBaseURL(host, { id: providerId, presetProviderId: presetProviderId ?? undefined }, endpoint)
    const baseUrl = readText(url)?.trim()
    return baseUrl && format(baseUrl) !== format(shipped[endpoint]?.baseUrl) ? { baseUrl } : undefined
  }

  const own = toOwnAddress(apiHost, main)
  const endpoints = new Set([main, ...(Object.keys(shipped) as EndpointType[])])
  const moved = [...endpoints].filter((endpoint) => own && shipped[endpoint]?.baseUrl === address)
  const configs: EndpointConfigs = Object.fromEntries(moved.map((endpoint) => [endpoint, own]))
  if (readText(anthropicApiHost))
    configs['anthropic-messages'] = toOwnAddress(anthropicApiHost, 'anthropic-messages')
  return {
    endpointConfigs: presentOrNone(configs) ?? null,
    // At an address of their own people have services that speak as the earlier generation did.
    defaultChatEndpoint: preset && (!own || spoken === main || !(spoken in shipped)) ? null : spoken,
  }
}

// ---- keys -------------------------------------------------------------------------------------------------

/** One text held them all. */
function buildProviderApiKeys(apiKey: unknown): ApiKeyEntry[] {
  const keys = (readText(apiKey) ?? '').split(/[,\n]/).map((key) => key.trim())
  return [...new Set(keys)].filter(Boolean).map((key) => ({ id: v4(), key, isEnabled: true }))
}

function buildAuthConfig(
  provider: LegacyRecord,
  settings: LegacyRecord,
  { providerId, presetProviderId }: Identity,
): AuthConfig | null {
  const text = (record: unknown, name: string) => (isRecord(record) && readText(record[name])) || undefined
  const { vertexai, awsBedrock, zentriIn } = settings
  if (provider['isVertex'] === true || presetProviderId === 'vertexai') {
    const account = isRecord(vertexai) ? vertexai['serviceAccount'] : undefined
    const credentials = withoutAbsent({
      privateKey: text(account, 'privateKey'),
      clientEmail: text(account, 'clientEmail'),
    }) as Record<string, string>
    return {
      type: 'iam-gcp',
      project: text(vertexai, 'projectId') ?? '',
      location: text(vertexai, 'location') ?? '',
      ...(isRecord(account) && { credentials }),
    }
  }
  if (presetProviderId === 'aws-bedrock') {
    const region = text(awsBedrock, 'region') ?? ''
    if (text(awsBedrock, 'authType') === 'apiKey') return { type: 'api-key-aws', region }
    const [accessKeyId, secretAccessKey] = ['accessKeyId', 'secretAccessKey'].map((name) =>
      text(awsBedrock, name),
    )
    return { type: 'iam-aws', region, accessKeyId, secretAccessKey }
  }
  if (presetProviderId === 'azure-openai') {
    return { type: 'iam-azure', apiVersion: text(provider, 'apiVersion') ?? '' }
  }
  const tokens = { accessToken: text(zentriIn, 'accessToken'), refreshToken: text(zentriIn, 'refreshToken') }
  if (providerId === 'zentriin' && (tokens.accessToken || tokens.refreshToken)) {
    return { type: 'oauth', clientId: '', ...tokens }
  }
  const isAnthropic = [providerId, provider['type']].includes('anthropic')
  return provider['authType'] === 'oauth' && !isAnthropic ? { type: 'oauth', clientId: '' } : null
}

// ---- the rest ---------------------------------------------------------------------------------------------

/** Most were once told by what a service does not support, in two places. */
function buildApiFeatures(provider: LegacyRecord): Partial<ApiFeatures> {
  const options = isRecord(provider['apiOptions']) ? provider['apiOptions'] : {}
  const not = (value: unknown) => (typeof value === 'boolean' ? !value : undefined)
  const is = (value: unknown) => (typeof value === 'boolean' ? value : undefined)
  return withoutAbsent({
    arrayContent: not(options['isNotSupportArrayContent'] ?? provider['isNotSupportArrayContent']),
    streamOptions: not(options['isNotSupportStreamOptions'] ?? provider['isNotSupportStreamOptions']),
    developerRole: is(options['isSupportDeveloperRole']) ?? not(provider['isNotSupportDeveloperRole']),
    serviceTier: is(options['isSupportServiceTier']) ?? not(provider['isNotSupportServiceTier']),
    verbosity: not(options['isNotSupportVerbosity']),
  })
}

function buildProviderSettings(
  provider: LegacyRecord,
  settings: LegacyRecord,
  { presetProviderId }: Identity,
): ProviderSettings | null {
  const { id, apiVersion, serviceTier, verbosity, rateLimit, notes } = provider
  const local = ['ollama', 'lmstudio', 'gpustack'].includes(String(id)) ? settings[String(id)] : undefined
  const cacheControl = provider['anthropicCacheControl']
  const kept = keepValidFields(ProviderSettingsSchema, {
    keepAliveTime: isRecord(local) ? local['keepAliveTime'] : undefined,
    apiVersion: (presetProviderId === 'azure-openai' && apiVersion) || undefined,
    serviceTier: serviceTier || undefined,
    verbosity: verbosity || undefined,
    rateLimit,
    extraHeaders: provider['extra_headers'],
    notes: notes || undefined,
    cacheControl: isRecord(cacheControl) ? { enabled: true, ...cacheControl } : undefined,
  })
  return presentOrNone(kept) ?? null
}
