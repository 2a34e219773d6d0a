import type { LanguageModelUsage } from 'ai'

import type { ChatChunk } from '@shared/ai/chat'

import { BaseService, Injectable, Phase, ServicePhase } from '../services/core/lifecycle'
import type { ChatRequest, TextRequest } from './requests/AiRequest'
import { getProviderAndModel, type RequestRecords } from './requests/records'

/**
 * The one door to all models: `application.get('AiService')`.
 *
 * `streamText` answers a turn. It takes the conversation as stored messages, resolves to a stream of UI message
 * pieces (`ChatChunk`, the protocol of the model SDK) and never touches what is stored:
 *
 * - Before the first piece, failures reject the promise: no such model, a key that can't be used.
 * - After it, a failure is a failed read, with the error as it came (HTTP status and all), after every piece that
 *   there was. There are no "error" pieces.
 * - An abort of `requestOptions.signal`, which must be there, closes the stream at once, as its ordinary end does;
 *   whoever aborted knows. Tools get the same signal.
 * - The first piece is "start" with `messageId`, the last "finish". Each step brings a "message-metadata" piece with
 *   the tokens so far as `stats`.
 * - A call that waits for consent comes as "tool-approval-request", and the stream ends. To go on, ask again with the
 *   same messages, the last of which holds the answered call.
 * - It is read at the reader's pace: nobody reading, nothing happens.
 *
 * Errors are to be stored, logged and sent as `serializeError` (shared/ai) gives them: without keys and prompts.
 */
@Injectable('AiService')
@ServicePhase(Phase.WhenReady)
export class AiService extends BaseService {
  async streamText(request: ChatRequest): Promise<ReadableStream<ChatChunk>> {
    const { streamText } = await loadCalls()
    return streamText(request)
  }

  /** One answer in one piece, with tools when the assistant has some. */
  async generateText(request: TextRequest): Promise<{ text: string; usage: LanguageModelUsage }> {
    const { generateText } = await loadCalls()
    return generateText(request)
  }

  getProviderAndModel(request: Parameters<typeof getProviderAndModel>[0]): RequestRecords {
    return getProviderAndModel(request)
  }
}

/** The model SDK takes most of a second to load; the start of the application doesn't wait for it. */
const loadCalls = () => import('./core/calls')
