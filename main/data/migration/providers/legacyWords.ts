import {
  type EndpointType,
  EndpointTypeSchema,
  type ModelCapability,
  ModelCapabilitySchema,
} from '@shared/data/model'

/**
 * What the earlier generation called ways to speak to a service and abilities of models. Nobody has all its words, so they
 * are understood by what they say; the first that fits counts.
 */

const ENDPOINTS: readonly (readonly [RegExp, EndpointType])[] = [
  [/image/, 'openai-image-generation'],
  [/rerank/, 'jina-rerank'],
  [/embed/, 'openai-embeddings'],
  [/response/, 'openai-responses'],
  [/anthropic|claude/, 'anthropic-messages'],
  [/gemini|google|vertex/, 'google-generate-content'],
  [/ollama/, 'ollama-chat'],
  [/openai|chat/, 'openai-chat-completions'],
]

const CAPABILITIES: readonly (readonly [RegExp, ModelCapability])[] = [
  [/vision/, 'image-recognition'],
  [/reason|think/, 'reasoning'],
  [/function|tool/, 'function-call'],
  [/embed/, 'embedding'],
  [/rerank/, 'rerank'],
]

export const toEndpointType = (word: unknown): EndpointType | undefined =>
  EndpointTypeSchema.safeParse(word).data ?? understand(word, ENDPOINTS)

export const toCapability = (word: unknown): ModelCapability | undefined =>
  ModelCapabilitySchema.safeParse(word).data ?? understand(word, CAPABILITIES)

const understand = <Meaning>(word: unknown, meanings: readonly (readonly [RegExp, Meaning])[]) =>
  meanings.find(([says]) => typeof word === 'string' && says.test(word.toLowerCase()))?.[1]
