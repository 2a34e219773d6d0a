import type { UIMessage, UIMessageChunk } from 'ai'

import type { ChatChunk, ChatMessage } from '@shared/ai/chat'
import { serializeError } from '@shared/ai/serializedError'

import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('AiStreamManager')

/** The message that the pieces make, as the windows put it together. `begun` is the answer that they go on with. */
export async function assembleMessage(
  chunks: readonly ChatChunk[],
  begun?: ChatMessage,
): Promise<ChatMessage | undefined> {
  const { consumeStream, createUIMessageStream, readUIMessageStream } = await import('ai')
  const pieces = chunks as UIMessageChunk[]
  let answer: UIMessage | undefined
  const stream = createUIMessageStream({
    originalMessages: begun && [begun as UIMessage],
    execute: ({ writer }) => pieces.forEach((piece) => writer.write(piece)),
    onEnd: ({ responseMessage }) => void (answer = responseMessage),
  })
  let failure: unknown
  await consumeStream({ stream, onError: (error) => void (failure = error) })
  if (answer || !failure) return answer as ChatMessage | undefined

  // A piece belongs to nothing that came before. This reader keeps what it has, but copies all of it for each piece.
  logger.warn('The pieces of an answer do not fit together', serializeError(failure))
  const message = structuredClone(begun) as UIMessage | undefined
  const again = createUIMessageStream({
    execute: ({ writer }) => pieces.forEach((piece) => writer.write(piece)),
  })
  for await (answer of readUIMessageStream({ message, stream: again }));
  return answer as ChatMessage | undefined
}
