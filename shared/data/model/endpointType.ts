import { z } from 'zod'

import type { ModelCapability } from './capability'
import type { ReasoningFormatType } from './reasoning'

/** API format of the requests to a model service; `ENDPOINTS` has the details. */
export const ENDPOINT_TYPE = {
  ANTHROPIC_MESSAGES: 'anthropic-messages',
  GOOGLE_GENERATE_CONTENT: 'google-generate-content',
  JINA_RERANK: 'jina-rerank',
  OLLAMA_CHAT: 'ollama-chat',
  OLLAMA_GENERATE: 'ollama-generate',
  OPENAI_AUDIO_TRANSCRIPTION: 'openai-audio-transcription',
  OPENAI_AUDIO_TRANSLATION: 'openai-audio-translation',
  OPENAI_CHAT_COMPLETIONS: 'openai-chat-completions',
  OPENAI_EMBEDDINGS: 'openai-embeddings',
  OPENAI_IMAGE_EDIT: 'openai-image-edit',
  OPENAI_IMAGE_GENERATION: 'openai-image-generation',
  OPENAI_RESPONSES: 'openai-responses',
  OPENAI_TEXT_COMPLETIONS: 'openai-text-completions',
  OPENAI_TEXT_TO_SPEECH: 'openai-text-to-speech',
  OPENAI_VIDEO_GENERATION: 'openai-video-generation',
} as const
export const EndpointTypeSchema = /* @__PURE__ */ z.enum(ENDPOINT_TYPE)
export type EndpointType = z.infer<typeof EndpointTypeSchema>

interface EndpointTraits {
  labelKey: string
  /** What the program uses the API for. Types without a use can't be chosen yet. */
  use?: 'chat' | 'embedding' | 'rerank' | 'image'
  /** Provider extension that implements the API (`main/ai/providers/extensions/`). */
  adapterFamily: string
  /** Variant of that extension, if it has one of this name. */
  variant?: 'chat' | 'responses'
  /** Version segment after the host in its URLs; absent: "v1". */
  apiVersion?: string
  /** Path of the requests below that, as shown in the settings. */
  path?: string
  /** Format of the reasoning settings in requests. */
  reasoningFormat?: ReasoningFormatType
  /** Key under which gateways accept provider options for the models that they serve over this API. */
  gatewayOptionsKey?: string
  /** Smallest limit of output tokens that the API accepts. */
  leastOutputTokens?: number
  /** Capability that a model must have when this is its first endpoint type. */
  impliedCapability?: ModelCapability
}

/** Everything that the program knows of each API format, in the order in which lists offer them. */
const ENDPOINTS: Readonly<Record<EndpointType, EndpointTraits>> = {
  'openai-chat-completions': {
    labelKey: 'endpoint_type.openai_chat_completions',
    use: 'chat',
    adapterFamily: 'openai-compatible',
    variant: 'chat',
    path: '/chat/completions',
    reasoningFormat: 'openai-chat',
  },
  'openai-responses': {
    labelKey: 'endpoint_type.openai_responses',
    use: 'chat',
    adapterFamily: 'openai',
    variant: 'responses',
    path: '/responses',
    reasoningFormat: 'openai-responses',
    gatewayOptionsKey: 'openai',
    leastOutputTokens: 16,
  },
  'anthropic-messages': {
    labelKey: 'endpoint_type.anthropic_messages',
    use: 'chat',
    adapterFamily: 'anthropic',
    path: '/messages',
    reasoningFormat: 'anthropic',
    gatewayOptionsKey: 'anthropic',
  },
  'google-generate-content': {
    labelKey: 'endpoint_type.google_generate_content',
    use: 'chat',
    adapterFamily: 'google',
    apiVersion: 'v1beta',
    path: '/models',
    reasoningFormat: 'gemini',
    gatewayOptionsKey: 'google',
  },
  'ollama-chat': {
    labelKey: 'endpoint_type.ollama_chat',
    use: 'chat',
    adapterFamily: 'ollama',
    variant: 'chat',
    path: '/chat',
    reasoningFormat: 'ollama',
  },
  'openai-embeddings': {
    labelKey: 'endpoint_type.openai_embeddings',
    use: 'embedding',
    adapterFamily: 'openai-compatible',
    impliedCapability: 'embedding',
  },
  'jina-rerank': {
    labelKey: 'endpoint_type.jina_rerank',
    use: 'rerank',
    adapterFamily: 'openai-compatible',
    impliedCapability: 'rerank',
  },
  'openai-image-generation': {
    labelKey: 'endpoint_type.openai_image_generation',
    use: 'image',
    adapterFamily: 'openai-compatible',
    impliedCapability: 'image-generation',
  },
  'openai-image-edit': {
    labelKey: 'endpoint_type.openai_image_edit',
    use: 'image',
    adapterFamily: 'openai-compatible',
  },
  'ollama-generate': {
    labelKey: 'endpoint_type.ollama_generate',
    adapterFamily: 'ollama',
    reasoningFormat: 'ollama',
  },
  'openai-text-completions': {
    labelKey: 'endpoint_type.openai_text_completions',
    adapterFamily: 'openai-compatible',
    reasoningFormat: 'openai-chat',
  },
  'openai-audio-transcription': {
    labelKey: 'endpoint_type.openai_audio_transcription',
    adapterFamily: 'openai-compatible',
  },
  'openai-audio-translation': {
    labelKey: 'endpoint_type.openai_audio_translation',
    adapterFamily: 'openai-compatible',
  },
  'openai-text-to-speech': {
    labelKey: 'endpoint_type.openai_text_to_speech',
    adapterFamily: 'openai-compatible',
  },
  'openai-video-generation': {
    labelKey: 'endpoint_type.openai_video_generation',
    adapterFamily: 'openai-compatible',
    impliedCapability: 'video-generation',
  },
}

/** Details of an endpoint type; empty when it is missing, or known only to a later version of the program. */
export const traitsOf = (type: EndpointType | undefined): Partial<EndpointTraits> =>
  (type && (ENDPOINTS as Partial<typeof ENDPOINTS>)[type]) ?? {}

export const endpointLabelKey = (type: EndpointType): string => traitsOf(type).labelKey ?? type

const allTypes = Object.keys(ENDPOINTS) as EndpointType[]

/** Endpoint types that users can choose for a model. */
export const USED_ENDPOINT_TYPES: readonly EndpointType[] = allTypes.filter((type) => ENDPOINTS[type].use)

export const CHAT_ENDPOINT_TYPES: readonly EndpointType[] = allTypes.filter(
  (type) => ENDPOINTS[type].use === 'chat',
)

export const isModelChatEndpointType = (type: string | undefined): type is EndpointType =>
  CHAT_ENDPOINT_TYPES.some((chat) => chat === type)

/** Endpoint types with settings for reasoning. */
export const REASONING_ENDPOINT_TYPES: readonly EndpointType[] = allTypes.filter(
  (type) => ENDPOINTS[type].reasoningFormat,
)

export const endpointImpliedCapability = (type: EndpointType | undefined): ModelCapability | undefined =>
  traitsOf(type).impliedCapability
