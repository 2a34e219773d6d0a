import type { FetchFunction } from '@ai-sdk/provider-utils'
import {
  ENDPOINT_TYPE,
  type EndpointType,
  isAnthropicModel,
  isGeminiModel,
  isOpenAIModel,
  type Model,
} from '@shared/data/model'
import { matchesPreset, type Provider, type SystemProviderId } from '@shared/data/provider'

import type { SdkConfig } from '../providerSettings'

/** Whether and how documents go to a model as files rather than as their text. */

const isOpenAIService = isOneOf('openai', 'azure-openai')
const isClaudeService = isOneOf('anthropic', 'aws-bedrock', 'vertexai')
const isGoogleService = isOneOf('gemini', 'vertexai')

/** The makers' own services read PDF files; those that only speak like them mostly don't. */
const PDF_READERS: Record<
  string,
  { isService: ReturnType<typeof isOneOf>; reads: (model: Model) => boolean }
> = {
  openai: { isService: isOpenAIService, reads: isOpenAIModel },
  'openai-chat': { isService: isOpenAIService, reads: () => true },
  azure: { isService: isOpenAIService, reads: isOpenAIModel },
  'azure-responses': { isService: isOpenAIService, reads: isOpenAIModel },
  anthropic: { isService: isClaudeService, reads: isAnthropicModel },
  'google-vertex-anthropic': { isService: isClaudeService, reads: isAnthropicModel },
  bedrock: { isService: isClaudeService, reads: isAnthropicModel },
  google: { isService: isGoogleService, reads: isGeminiModel },
  'google-vertex': { isService: isGoogleService, reads: isGeminiModel },
}

export function supportsNativePdf(
  provider: Provider,
  model: Model,
  sdkProviderId: string,
  endpointType?: EndpointType,
): boolean {
  if (isQuorUpload(provider, endpointType) && isOpenAIModel(model)) return true
  const reader = Object.hasOwn(PDF_READERS, sdkProviderId) ? PDF_READERS[sdkProviderId] : undefined
  return reader !== undefined && reader.isService(provider) && reader.reads(model)
}

/** Before it is known how the request goes out. */
export const mayTakePdf = (provider: Provider, model: Model): boolean =>
  Object.values(PDF_READERS).some(({ isService, reads }) => isService(provider) && reads(model))

/** Where documents are put before a request that refers to them. */
export interface QuorDocumentUpload {
  baseURL: string
  apiKey: string
  fetch?: FetchFunction
}

export function resolveQuorDocumentUpload(
  provider: Provider,
  endpointType: EndpointType | undefined,
  { providerSettings }: Pick<SdkConfig, 'providerSettings'>,
): QuorDocumentUpload | undefined {
  const { baseURL, apiKey, fetch } = providerSettings
  if (!isQuorUpload(provider, endpointType) || baseURL === undefined || apiKey === undefined) return undefined
  return { baseURL, apiKey, ...(fetch && { fetch }) }
}

const isQuorUpload = (provider: Provider, endpointType: EndpointType | undefined) =>
  matchesPreset(provider, 'zentriin') && endpointType === ENDPOINT_TYPE.OPENAI_RESPONSES

function isOneOf(...presets: SystemProviderId[]) {
  return (provider: Provider) => presets.some((preset) => matchesPreset(provider, preset))
}
