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

/** Whether the provider is the given preset, or was made from it. */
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

/** Whether this is OpenAI's own service, used over the Responses API. */
export const isOpenAIProvider = (
  provider: ProviderIdentity & Pick<Provider, 'defaultChatEndpoint'>,
): boolean => matchesPreset(provider, 'openai') && !isOpenAIChatProvider(provider)

/** Whether this is OpenAI's own service, used over Chat Completions. */
export const isOpenAIChatProvider = (
  provider: ProviderIdentity & Pick<Provider, 'defaultChatEndpoint'>,
): boolean =>
  matchesPreset(provider, 'openai') && provider.defaultChatEndpoint === ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS

export const isSystemProvider = (provider: Pick<Provider, 'id'>): boolean =>
  isSystemProviderId(provider.id) || isZentriAIProvider(provider)

/** Whether this is the preset itself rather than a further instance of it. */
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

/** Whether the provider is used by signing in, without an API key. */
export const isLoginBasedProvider = ({ authMethods = [] }: Pick<Provider, 'authMethods'>): boolean =>
  authMethods.length > 0 && authMethods.every((method) => method === 'oauth' || method === 'external-cli')

/** Whether the provider works only through another program's login, so that it serves agents but no chats. */
export const isExternalCliProvider = ({ authMethods = [] }: Pick<Provider, 'authMethods'>): boolean =>
  authMethods.length > 0 && authMethods.every((method) => method === 'external-cli')

/** Whether the provider's website returns an API key after signing in. */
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

/** Whether the provider offers faster processing, and the model supports it. */
export const isSupportFastMode = (
  provider: Pick<Provider, 'fastMode'>,
  model: Pick<Model, 'supportsFastMode'>,
): boolean => provider.fastMode !== undefined && model.supportsFastMode === true

/** Whether Gemini's own search and URL tools are available; they can't be combined with function tools. */
export const servesGeminiNativeWebTools = (provider: Endpoints): boolean =>
  getPrimaryEndpoint(provider) === ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT

/** Address to which requests of an endpoint are sent. */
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

/** Whether the provider has an address. Some presets have none until a sign-in or the user provides it. */
export const hasAddress = (provider: Endpoints): boolean =>
  getProviderHostTopology(provider).primaryBaseUrl !== ''

/** Whether requests can be sent to the provider, whatever it answers. */
export const isReachable = (provider: Endpoints & Pick<Provider, 'id' | 'authMethods'>): boolean =>
  hasAddress(provider) || isLoginBasedProvider(provider) || provider.id === LOCAL_EMBEDDING_PROVIDER_ID
