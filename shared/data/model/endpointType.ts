import { z } from 'zod'

import type { ModelCapability } from './capability'
import type { ReasoningFormatType } from './reasoning'

/** The wire API of a call. Its row in ENDPOINTS says the rest. */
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
  /** What the program does over it. Nothing yet where it is missing, and then nobody can choose it. */
  use?: 'chat' | 'embedding' | 'rerank' | 'image'
  /** The extension that speaks it (`main/ai/providers/extensions/`) … */
  adapterFamily: string
  /** … and the variant of that extension, if it has one of this name. */
  variant?: 'chat' | 'responses'
  /** What follows the host in its addresses, where that isn't "v1" … */
  apiVersion?: string
  /** … and what follows that where somebody is talked to. Settings show it. */
  path?: string
  /** How a model is told to think. */
  reasoningFormat?: ReasoningFormatType
  /** Under which name gateways take options for the models that they serve over it. */
  gatewayOptionsKey?: string
  /** Less than this many tokens for an answer are refused. */
  leastOutputTokens?: number
  /** What a model must be able to do that is called in this way first of all. */
  impliedCapability?: ModelCapability
}

/** Everything that the program knows of a wire API, in the order in which lists offer them. */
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

/** Nothing of a type that is missing, or that only a later version of the program knows. */
export const traitsOf = (type: EndpointType | undefined): Partial<EndpointTraits> =>
  (type && (ENDPOINTS as Partial<typeof ENDPOINTS>)[type]) ?? {}

export const endpointLabelKey = (type: EndpointType): string => traitsOf(type).labelKey ?? type

const allTypes = Object.keys(ENDPOINTS) as EndpointType[]

/** Those that somebody can choose for a model. */
export const USED_ENDPOINT_TYPES: readonly EndpointType[] = allTypes.filter((type) => ENDPOINTS[type].use)

export const CHAT_ENDPOINT_TYPES: readonly EndpointType[] = allTypes.filter(
  (type) => ENDPOINTS[type].use === 'chat',
)

export const isModelChatEndpointType = (type: string | undefined): type is EndpointType =>
  CHAT_ENDPOINT_TYPES.some((chat) => chat === type)

/** Those over which models can be told how to think. */
export const REASONING_ENDPOINT_TYPES: readonly EndpointType[] = allTypes.filter(
  (type) => ENDPOINTS[type].reasoningFormat,
)

export const endpointImpliedCapability = (type: EndpointType | undefined): ModelCapability | undefined =>
  traitsOf(type).impliedCapability
