import { ENDPOINT_TYPE, type EndpointType } from '../model/endpointType'
import type { Model } from '../model/model'
import type { EndpointConfig, Provider } from './provider'
import {
  CLAUDE_CODE_PROVIDER_ID,
  GROK_CLI_PROVIDER_ID,
  isSystemProviderId,
  LOCAL_EMBEDDING_PROVIDER_ID,
  OPENAI_CODEX_PROVIDER_ID,
  type SystemProviderId,
} from './systemProviders'
import { ZENTRIAI_PROVIDER_ID } from './zentriai'

type ProviderIdentity = Pick<Provider, 'id' | 'presetProviderId'>

/** The provider is the given preset, or was made from it. */
export const matchesPreset = (provider: ProviderIdentity, presetId: SystemProviderId): boolean =>
  provider.id === presetId || provider.presetProviderId === presetId

const isOf = (presetId: SystemProviderId) => (provider: ProviderIdentity) => matchesPreset(provider, presetId)

export const isAnthropicProvider = isOf('anthropic')
export const isAwsBedrockProvider = isOf('aws-bedrock')
export const isAzureOpenAIProvider = isOf('azure-openai')
export const isGeminiProvider = isOf('gemini')
export const isGroqProvider = isOf('groq')
export const isNewApiProvider = isOf('new-api')
export const isOllamaProvider = isOf('ollama')
export const isVertexProvider = isOf('vertexai')

/** OpenAI's own service, reached over the Responses API … */
export const isOpenAIProvider = (
  provider: ProviderIdentity & Pick<Provider, 'defaultChatEndpoint'>,
): boolean => matchesPreset(provider, 'openai') && !isOpenAIChatProvider(provider)

/** … or over Chat Completions. */
export const isOpenAIChatProvider = (
  provider: ProviderIdentity & Pick<Provider, 'defaultChatEndpoint'>,
): boolean =>
  matchesPreset(provider, 'openai') && provider.defaultChatEndpoint === ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS

export const isSystemProvider = (provider: Pick<Provider, 'id'>): boolean =>
  isSystemProviderId(provider.id) || isZentriAIProvider(provider)

/** The preset itself rather than a further instance of it. */
export const isCanonicalPresetProvider = (provider: ProviderIdentity): boolean =>
  provider.id === provider.presetProviderId

/** Whether the user may rename and delete the provider. */
export const canManageProvider = (provider: ProviderIdentity): boolean =>
  !isSystemProvider(provider) && !isCanonicalPresetProvider(provider)

export const isZentriAIProvider = (provider: Pick<Provider, 'id'>): boolean =>
  provider.id === ZENTRIAI_PROVIDER_ID
export const isClaudeCodeProviderId = (id: string): boolean => id === CLAUDE_CODE_PROVIDER_ID
export const isCodexProviderId = (id: string): boolean => id === OPENAI_CODEX_PROVIDER_ID
export const isGrokCliProviderId = (id: string): boolean => id === GROK_CLI_PROVIDER_ID

/** The provider is used by signing in; there is no key to enter. */
export const isLoginBasedProvider = ({ authMethods = [] }: Pick<Provider, 'authMethods'>): boolean =>
  authMethods.length > 0 && authMethods.every((method) => method === 'oauth' || method === 'external-cli')

/** Works only through another program's own login, so it serves agents and no plain text. */
export const isExternalCliProvider = ({ authMethods = [] }: Pick<Provider, 'authMethods'>): boolean =>
  authMethods.length > 0 && authMethods.every((method) => method === 'external-cli')

/** Services whose web page hands a key back after signing in. */
export const isProviderSupportAuth = ({ id }: Pick<Provider, 'id'>): boolean =>
  ['silicon', 'aihubmix', 'ppio', '302ai', 'aionly'].includes(id)

type Endpoints = Pick<Provider, 'defaultChatEndpoint' | 'endpointConfigs'>

export const hasEndpoint = (provider: Pick<Provider, 'endpointConfigs'>, type: EndpointType): boolean =>
  provider.endpointConfigs?.[type] !== undefined

/** The endpoint that chat uses unless a model names another. */
export const getPrimaryEndpoint = (provider: Endpoints): EndpointType =>
  provider.defaultChatEndpoint ??
  (Object.keys(provider.endpointConfigs ?? {})[0] as EndpointType | undefined) ??
  ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS

export const isAnthropicSupportedProvider = (provider: Endpoints): boolean =>
  hasEndpoint(provider, ENDPOINT_TYPE.ANTHROPIC_MESSAGES)

/** Providers whose requests take OpenAI's own options (service tier, verbosity, summary). */
export const isOpenAIOptionsProvider = (provider: ProviderIdentity & Endpoints): boolean =>
  matchesPreset(provider, 'openai') ||
  isAzureOpenAIProvider(provider) ||
  getPrimaryEndpoint(provider) === ENDPOINT_TYPE.OPENAI_RESPONSES

export const isSupportServiceTierProvider = (provider: Pick<Provider, 'apiFeatures'>): boolean =>
  provider.apiFeatures.serviceTier
export const isSupportVerbosityProvider = (provider: Pick<Provider, 'apiFeatures'>): boolean =>
  provider.apiFeatures.verbosity

/** The provider sells a faster lane, and the model runs on it. */
export const isSupportFastMode = (
  provider: Pick<Provider, 'fastMode'>,
  model: Pick<Model, 'supportsFastMode'>,
): boolean => provider.fastMode !== undefined && model.supportsFastMode === true

/** Gemini's own search and URL tools run here; they don't mix with function tools. */
export const servesGeminiNativeWebTools = (provider: Endpoints): boolean =>
  getPrimaryEndpoint(provider) === ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT

/** Where an endpoint is asked. */
export const getEndpointUrl = (config: EndpointConfig | undefined): string | undefined =>
  config?.movedUrl ?? config?.baseUrl

interface ProviderHostTopology {
  primaryEndpoint: EndpointType
  primaryBaseUrl: string
  anthropicBaseUrl: string
  hasAnthropicEndpoint: boolean
}

export function getProviderHostTopology(provider: Endpoints = {}): ProviderHostTopology {
  const primaryEndpoint = getPrimaryEndpoint(provider)
  const { endpointConfigs = {} } = provider
  return {
    primaryEndpoint,
    primaryBaseUrl: endpointConfigs[primaryEndpoint]?.baseUrl ?? '',
    anthropicBaseUrl: getEndpointUrl(endpointConfigs[ENDPOINT_TYPE.ANTHROPIC_MESSAGES]) ?? '',
    hasAnthropicEndpoint: hasEndpoint(provider, ENDPOINT_TYPE.ANTHROPIC_MESSAGES),
  }
}

/** Some presets come without one, until their sign-in or the user gives it. */
export const hasAddress = (provider: Endpoints): boolean =>
  getProviderHostTopology(provider).primaryBaseUrl !== ''

/** Whether there is a way to its models, whatever they answer. */
export const isReachable = (provider: Endpoints & Pick<Provider, 'id' | 'authMethods'>): boolean =>
  hasAddress(provider) || isLoginBasedProvider(provider) || provider.id === LOCAL_EMBEDDING_PROVIDER_ID
