import type { ToolSet } from 'ai'
import type { z } from 'zod'

import type { ChatChunk, ChatMessage } from '@shared/ai/chat'
import type { Model } from '@shared/data/model'
import type { Provider } from '@shared/data/provider'

import type { CallOverrides, JsonAnswer } from '../../ai/requests/AiRequest'
import type { ErrorDialect } from '../errors'
import type { ReasoningWish } from '../reasoning'
import type { ToolNames } from '../toolNames'

/**
 * One language that clients speak. A request becomes the application's own messages and settings, an answer comes back
 * from the application's own pieces; no language is turned into another.
 */
export interface Dialect<Body = never> {
  schema: z.ZodType<Body>
  read(body: Body): ReadRequest
  createWriter(options: WriterOptions, body: Body): AnswerWriter
  errors: ErrorDialect
  /** The event with which a stream ends that could not go on. */
  formatError(body: object): string
}

export interface ReadRequest {
  messages: ChatMessage[]
  tools: ToolSet | undefined
  toolNames: ToolNames
  toolChoice: CallOverrides['toolChoice']
  jsonAnswer: JsonAnswer | undefined
  sampling: Pick<CallOverrides, 'maxOutputTokens' | 'temperature' | 'topP' | 'topK' | 'stopSequences'>
  resolveReasoning(provider: Provider, model: Model): ReasoningWish
}

export interface WriterOptions {
  /** As the client named it. */
  model: string
  toClientToolName(name: string): string
}

/** Puts an answer into the client's words, in pieces or whole. */
export interface AnswerWriter {
  /** What the piece becomes as server-sent events. */
  write(chunk: ChatChunk): string
  /** What ends the stream. */
  finish(): string
  /** The whole answer in one piece, after all others were written. */
  whole(): object
}
