import type { Assistant } from '@shared/data/assistant'
import { ENDPOINT_TYPE, type EndpointType } from '@shared/data/model'
import { isRecord } from '@shared/utils/isRecord'
import { parseJSONOrText } from '@shared/utils/parseJson'

import type { ProviderOptions } from './AiRequest'
import type { StandardParams } from './samplingParams'

/** Parameters that the user wrote down for an assistant, under whatever name the service knows them. */
export type CustomParameters = Record<string, unknown>

export function getCustomParameters(assistant: Pick<Assistant, 'settings'> | undefined): CustomParameters {
  const parameters: CustomParameters = {}
  for (const { name, type, value } of assistant?.settings.customParameters ?? []) {
    if (!name.trim()) continue
    parameters[name] = type === 'json' && typeof value === 'string' ? readJson(value) : value
  }
  return parameters
}

/** "undefined" takes a value back that would be sent otherwise. */
const readJson = (text: string): unknown => (text === 'undefined' ? undefined : parseJSONOrText(text))

/** The names under which the services know what the SDK sets for all of them. */
const STANDARD_NAMES: Record<string, keyof StandardParams> = {
  temperature: 'temperature',
  topP: 'topP',
  top_p: 'topP',
  topK: 'topK',
  top_k: 'topK',
  maxOutputTokens: 'maxOutputTokens',
  max_output_tokens: 'maxOutputTokens',
  max_completion_tokens: 'maxOutputTokens',
  maxTokens: 'maxOutputTokens',
  max_tokens: 'maxOutputTokens',
  presencePenalty: 'presencePenalty',
  presence_penalty: 'presencePenalty',
  frequencyPenalty: 'frequencyPenalty',
  frequency_penalty: 'frequencyPenalty',
  seed: 'seed',
  stop: 'stopSequences',
  stopSequences: 'stopSequences',
  stop_sequences: 'stopSequences',
}

/** Chat completions know these, and the SDK drops the one and gives the other its old name, which many refuse. */
const CHAT_COMPLETIONS_NAMES: ReadonlySet<string> = new Set(['top_k', 'max_completion_tokens'])

/** Those that hold for every service, and those that go to the one that answers. */
export function splitCustomParameters(
  parameters: CustomParameters,
  endpointType?: EndpointType,
): { standardParams: StandardParams; providerParams: CustomParameters } {
  const isChatCompletions = endpointType === ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS

  const standardParams: Record<string, unknown> = {}
  const providerParams: CustomParameters = {}
  for (const [name, value] of Object.entries(parameters)) {
    const isOwn = isChatCompletions && CHAT_COMPLETIONS_NAMES.has(name)
    const standard = !isOwn && Object.hasOwn(STANDARD_NAMES, name) ? STANDARD_NAMES[name]! : undefined
    const texts = typeof value === 'string' ? [value] : value
    if (standard === 'stopSequences' && Array.isArray(texts)) standardParams[standard] = texts
    else if (standard && typeof value === 'number') standardParams[standard] = value
    else providerParams[name] = value
  }
  return { standardParams, providerParams }
}

/** The few parameters that the SDK wants in its own spelling; all others go to the service as they are. */
const COMPATIBLE_NAMES: Record<string, string> = {
  reasoning_effort: 'reasoningEffort',
  verbosity: 'textVerbosity',
  text_verbosity: 'textVerbosity',
  strict_json_schema: 'strictJsonSchema',
  serviceTier: 'service_tier',
}

export const normalizeOpenAICompatibleParams = (parameters: CustomParameters): CustomParameters =>
  Object.fromEntries(
    Object.entries(parameters).map(([name, value]) => [
      Object.hasOwn(COMPATIBLE_NAMES, name) ? COMPATIBLE_NAMES[name] : name,
      value,
    ]),
  )

const NAMESPACES = ['openai', 'anthropic', 'google', 'vertex', 'xai', 'bedrock', 'ollama', 'gateway']

/**
 * Puts parameters among the options of the provider that answers. A name that is a namespace means all of it: the
 * user then spells the options as the SDK does.
 */
export function mergeCustomProviderParameters(
  providerOptions: ProviderOptions,
  providerParams: CustomParameters,
  rawProviderId: string,
  adapterFamily = rawProviderId,
): ProviderOptions {
  const isCompatible = adapterFamily === 'openai-compatible'
  const merged = { ...providerOptions }
  const primary = Object.keys(providerOptions)[0] ?? rawProviderId
  const isNamespace = (name: string) => name in merged || name === rawProviderId || NAMESPACES.includes(name)
  const put = (namespace: string, options: Record<string, unknown>) => {
    merged[namespace] = { ...merged[namespace], ...options }
  }
  const parameters = isCompatible ? normalizeOpenAICompatibleParams(providerParams) : providerParams
  for (const [name, given] of Object.entries(parameters)) {
    const isOptions = isRecord(given)
    const value =
      isOptions && isCompatible && isNamespace(name) ? normalizeOpenAICompatibleParams(given) : given
    if (isOptions && name in providerOptions) put(name, value as CustomParameters)
    else if (isOptions && name === rawProviderId) {
      put(rawProviderId === 'gateway' ? 'gateway' : primary, value as CustomParameters)
    } else put(primary, { [name]: value })
  }
  return merged
}
