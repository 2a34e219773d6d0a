import { z } from 'zod'

import type { ModelCapability } from './capability'

/** The wire API of a call. */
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

/** In the order in which a list offers them. */
export const CHAT_ENDPOINT_TYPES: readonly EndpointType[] = [
  ENDPOINT_TYPE.OPENAI_CHAT_COMPLETIONS,
  ENDPOINT_TYPE.OPENAI_RESPONSES,
  ENDPOINT_TYPE.ANTHROPIC_MESSAGES,
  ENDPOINT_TYPE.GOOGLE_GENERATE_CONTENT,
  ENDPOINT_TYPE.OLLAMA_CHAT,
]

export const isModelChatEndpointType = (type: string | undefined): type is EndpointType =>
  CHAT_ENDPOINT_TYPES.some((chat) => chat === type)

const IMPLIED_CAPABILITIES: Partial<Record<EndpointType, ModelCapability>> = {
  [ENDPOINT_TYPE.JINA_RERANK]: 'rerank',
  [ENDPOINT_TYPE.OPENAI_EMBEDDINGS]: 'embedding',
  [ENDPOINT_TYPE.OPENAI_IMAGE_GENERATION]: 'image-generation',
  [ENDPOINT_TYPE.OPENAI_VIDEO_GENERATION]: 'video-generation',
}

/** What a model must be able to do that is called in this way first of all. */
export const endpointImpliedCapability = (type: EndpointType | undefined): ModelCapability | undefined =>
  type && IMPLIED_CAPABILITIES[type]
