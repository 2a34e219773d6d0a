import {
  ENDPOINT_TYPE,
  type EndpointType,
  getModelSupportedVerbosity,
  isOpenAIModel,
  isReasoningModel,
  isSupportVerbosityModel,
  type Model,
  type Verbosity,
} from '@shared/data/model'
import {
  isGroqProvider,
  isSupportFastMode,
  isSupportServiceTierProvider,
  isSupportVerbosityProvider,
  type Provider,
} from '@shared/data/provider'
import { withoutAbsent } from '@shared/utils/withoutAbsent'

import { loggerService } from '../../core/logger'
import type { ProviderOptions } from './AiRequest'
import type { RequestCapabilities } from './capabilities'
import { normalizeOpenAICompatibleParams } from './customParameters'
import { deepMerge } from './mergeOptions'
import { encodeEmissions, type ReasoningInvocation } from './reasoning'
import { getWebSearchParams } from './webSearch'

const logger = loggerService.withContext('ProviderOptions')

/**
 * The options of a call that only its provider knows: thinking, service tier, verbosity, safety. Each implementation
 * in the SDK reads them under a name of its own.
 */

interface ProviderOptionsContext {
  /** An id of the extension registry. */
  runtimeProviderId: string
  /** Where reasoning options go. */
  providerOptionsKey: string
  endpointType?: EndpointType
  baseURL?: string
  reasoning: ReasoningInvocation
}

type Options = Record<string, unknown>
interface ReasoningOptions {
  namespace: string
  options: Options
}

/** What every builder below may need. */
interface Parts {
  model: Model
  provider: Provider
  capabilities: RequestCapabilities
  endpointType?: EndpointType
  baseURL?: string
  serviceTier?: string
  textVerbosity?: Verbosity
  reasoning: ReasoningOptions
}

export function buildCapabilityProviderOptions(
  model: Model,
  provider: Provider,
  capabilities: RequestCapabilities,
  context: ProviderOptionsContext,
): ProviderOptions {
  const { runtimeProviderId, providerOptionsKey, endpointType, baseURL } = context
  const reasoning = capabilities.enableReasoning
    ? encodeReasoningOptions(providerOptionsKey, context.reasoning)
    : { namespace: runtimeProviderId === 'openai-compatible' ? provider.id : providerOptionsKey, options: {} }
  const build = BUILDERS[runtimeProviderId] ?? buildOtherOptions
  const options = build({
    model,
    provider,
    capabilities,
    endpointType,
    baseURL,
    serviceTier: getServiceTier(model, provider),
    textVerbosity: getVerbosity(model, provider),
    reasoning: normalizeFor(runtimeProviderId, endpointType, reasoning),
  })
  logger.debug('buildCapabilityProviderOptions', { runtimeProviderId, capabilities, options })
  return options
}

const encodeReasoningOptions = (namespace: string, reasoning: ReasoningInvocation): ReasoningOptions => ({
  namespace,
  options: encodeEmissions(reasoning),
})

const normalizeFor = (
  providerId: string,
  endpointType: EndpointType | undefined,
  reasoning: ReasoningOptions,
): ReasoningOptions =>
  shouldNormalizeOpenAICompatibleReasoning(providerId, endpointType)
    ? { ...reasoning, options: normalizeOpenAICompatibleParams(reasoning.options) }
    : reasoning

export const shouldNormalizeOpenAICompatibleReasoning = (
  providerId: string,
  endpointType?: EndpointType,
): boolean =>
  ['openai-compatible', 'github-copilot-openai-compatible', 'google-vertex-maas'].includes(providerId) ||
  (['aihubmix', 'dmxapi'].includes(providerId) && endpointType === ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS)

// ---- one builder a kind of provider -----------------------------------------------------------------------

type Build = (parts: Parts) => ProviderOptions

const buildOpenAIProviderOptions: Build = ({
  model,
  capabilities,
  serviceTier,
  textVerbosity,
  reasoning,
}) => ({
  openai: withoutAbsent({
    ...(capabilities.enableReasoning && {
      ...reasoning.options,
      forceReasoning: isReasoningModel(model) || undefined,
    }),
    serviceTier,
    textVerbosity,
    // The conversation stays on this machine.
    store: false,
  }),
})

const underOwnName: Build = ({ reasoning: { namespace, options } }) => ({ [namespace]: options })
/** The conversation stays on this machine; so the SDK asks for the thoughts themselves, to send them back. */
const buildXaiResponsesOptions: Build = (parts) => ({ xai: { ...parts.reasoning.options, store: false } })
const buildAnthropicProviderOptions: Build = ({ reasoning, baseURL }) => ({
  anthropic: { ...reasoning.options, ...toolStreamingAt(baseURL) },
})
const buildVertexAnthropicOptions: Build = ({ reasoning: { namespace, options } }) => ({
  [namespace]: { ...options, ...toolStreamingAt(undefined) },
})

/** The SDK marks every tool with a field for it that others than Anthropic refuse as unknown. */
const toolStreamingAt = (baseURL?: string): Options =>
  isAnthropicItself(baseURL) ? {} : { toolStreaming: false }

/** Whoever passes Claude on knows only a part of its API. */
export const isAnthropicItself = (baseURL = ''): boolean =>
  URL.parse(baseURL)?.hostname === 'api.anthropic.com'

const SAFETY_SETTINGS = [
  'HATE_SPEECH',
  'DANGEROUS_CONTENT',
  'HARASSMENT',
  'SEXUALLY_EXPLICIT',
  'CIVIC_INTEGRITY',
].map((category) => ({ category: `HARM_CATEGORY_${category}`, threshold: 'BLOCK_NONE' }))

const buildGeminiProviderOptions =
  (namespace?: string): Build =>
  ({ reasoning, capabilities }) => ({
    [namespace ?? reasoning.namespace]: {
      safetySettings: SAFETY_SETTINGS,
      ...reasoning.options,
      ...(capabilities.enableGenerateImage && { responseModalities: ['TEXT', 'IMAGE'] }),
    },
  })

const buildGenericProviderOptions: Build = ({ model, provider, capabilities, reasoning }) => ({
  [reasoning.namespace]: capabilities.enableWebSearch
    ? deepMerge(reasoning.options, getWebSearchParams(model, provider))
    : reasoning.options,
})

/** The API behind the gateway decides. */
const buildAIGatewayOptions: Build = (parts) => {
  switch (parts.endpointType) {
    case ENDPOINT_TYPE.ANTHROPIC_MESSAGES:
      return buildAnthropicProviderOptions(parts)
    case ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT:
      return buildGeminiProviderOptions('google')(parts)
    case ENDPOINT_TYPE.OPENAI_RESPONSES:
      return buildOpenAIProviderOptions(parts)
    case ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS:
    case ENDPOINT_TYPE.OPENAI_IMAGE_GENERATION:
      return buildGenericProviderOptions(parts)
    default:
      return underOwnName(parts)
  }
}

const buildOtherOptions: Build = (parts) => {
  const { serviceTier, textVerbosity, reasoning } = parts
  const options = buildGenericProviderOptions(parts)[reasoning.namespace]
  const all = withoutAbsent({ ...options, serviceTier, textVerbosity })
  return { [reasoning.namespace]: normalizeOpenAICompatibleParams(all) }
}

/** Its adapter hands everything on as it is spelled here. */
const buildOpenRouterOptions: Build = (parts) => {
  const { serviceTier: service_tier, textVerbosity: verbosity, reasoning } = parts
  const options = buildGenericProviderOptions(parts)[reasoning.namespace]
  return { [reasoning.namespace]: withoutAbsent({ ...options, service_tier, verbosity }) }
}

const BUILDERS: Partial<Record<string, Build>> = {
  openai: buildOpenAIProviderOptions,
  'openai-chat': buildOpenAIProviderOptions,
  azure: buildOpenAIProviderOptions,
  'azure-responses': buildOpenAIProviderOptions,
  anthropic: buildAnthropicProviderOptions,
  'azure-anthropic': buildAnthropicProviderOptions,
  'google-vertex-anthropic': buildVertexAnthropicOptions,
  google: buildGeminiProviderOptions('google'),
  'google-vertex': buildGeminiProviderOptions(),
  xai: underOwnName,
  'xai-responses': buildXaiResponsesOptions,
  bedrock: underOwnName,
  ollama: underOwnName,
  openrouter: buildOpenRouterOptions,
  zentriin: buildAIGatewayOptions,
  'zentriin-chat': buildAIGatewayOptions,
  newapi: buildAIGatewayOptions,
  aihubmix: buildAIGatewayOptions,
  dmxapi: buildAIGatewayOptions,
  gateway: buildAIGatewayOptions,
}

// ---- settings of the provider -----------------------------------------------------------------------------

const OPENAI_TIERS = ['auto', 'default', 'flex', 'priority']
const GROQ_TIERS = ['auto', 'on_demand', 'flex', 'performance']

export function getServiceTier(model: Model, provider: Provider): string | undefined {
  const { serviceTier } = provider.settings
  if (!serviceTier || !isSupportServiceTierProvider(provider) || !isOpenAIModel(model)) return undefined
  const tiers = isGroqProvider(provider) ? GROQ_TIERS : OPENAI_TIERS
  return tiers.includes(serviceTier) ? serviceTier : undefined
}

export function getVerbosity(model: Model, provider: Provider): Verbosity | undefined {
  const { verbosity } = provider.settings
  if (!verbosity || !isSupportVerbosityModel(model) || !isSupportVerbosityProvider(provider)) return undefined
  const supported = getModelSupportedVerbosity(model)
  return (supported.find((level) => level === verbosity) ?? supported[0]) || undefined
}

/** The faster lane of a provider that sells one. */
export function applyFastModeToProviderOptions(
  provider: Provider,
  model: Model,
  options: ProviderOptions,
  fastMode: boolean | undefined,
): ProviderOptions {
  if (
    !fastMode ||
    !isSupportFastMode(provider, model) ||
    provider.fastMode?.transport !== 'openai-priority'
  ) {
    return options
  }
  return { ...options, openai: { ...options['openai'], serviceTier: 'priority' } }
}
