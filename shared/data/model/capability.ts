import { z } from 'zod'

export const MODEL_CAPABILITY = {
  FUNCTION_CALL: 'function-call',
  REASONING: 'reasoning',
  IMAGE_RECOGNITION: 'image-recognition',
  IMAGE_GENERATION: 'image-generation',
  AUDIO_RECOGNITION: 'audio-recognition',
  AUDIO_GENERATION: 'audio-generation',
  EMBEDDING: 'embedding',
  RERANK: 'rerank',
  AUDIO_TRANSCRIPT: 'audio-transcript',
  VIDEO_RECOGNITION: 'video-recognition',
  VIDEO_GENERATION: 'video-generation',
  STRUCTURED_OUTPUT: 'structured-output',
  FILE_INPUT: 'file-input',
  CODE_EXECUTION: 'code-execution',
  FILE_SEARCH: 'file-search',
  COMPUTER_USE: 'computer-use',
} as const
export const ModelCapabilitySchema = /* @__PURE__ */ z.enum(MODEL_CAPABILITY)
export type ModelCapability = z.infer<typeof ModelCapabilitySchema>

/** Kinds of content that a model reads or produces. */
export const MODALITY = {
  TEXT: 'text',
  IMAGE: 'image',
  AUDIO: 'audio',
  VIDEO: 'video',
} as const
export const ModalitySchema = /* @__PURE__ */ z.enum(MODALITY)
export type Modality = z.infer<typeof ModalitySchema>
