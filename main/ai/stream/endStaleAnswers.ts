import { serializeError } from '@shared/ai/serializedError'
import type { MessagePart } from '@shared/data/message'

import { loggerService } from '../../core/logger'
import { closeParts } from '../requests/messages/endings'
import { recoverAnswer, removeJournals } from './AnswerJournal'

const logger = loggerService.withContext('AiStreamManager')

/** Where the answers of one kind of conversation are kept. */
export interface AnswerStore<Answer extends { id: string }> {
  /** For the log. */
  name: string
  /** Of their journals. */
  kind: string
  findPending: () => Answer[]
  readParts: (answer: Answer) => MessagePart[]
  writeParts: (answer: Answer, parts: MessagePart[]) => void
  markError: (ids: string[]) => void
}

/** At start: nobody writes these answers any more, the program ended in the middle of them. What was said of them is kept. */
export function endStaleAnswers<Answer extends { id: string }>(store: AnswerStore<Answer>): void {
  try {
    const pending = store.findPending()
    if (pending.length > 0) {
      logger.info(`Reconciling crash-orphaned pending ${store.name}`, { count: pending.length })
      for (const answer of pending) endStaleAnswer(answer, store)
      store.markError(pending.map(({ id }) => id))
    }
    removeJournals(store.kind)
  } catch (error) {
    logger.error(`Failed to reconcile stale pending ${store.name}`, serializeError(error))
  }
}

function endStaleAnswer<Answer extends { id: string }>(answer: Answer, store: AnswerStore<Answer>): void {
  const messageId = answer.id
  try {
    const { parts, endedAt } = recoverAnswer({ kind: store.kind, messageId }, store.readParts(answer))
    store.writeParts(answer, closeParts(parts, 'error', endedAt))
  } catch (error) {
    logger.error('What was said of an answer can not be recovered', {
      messageId,
      error: serializeError(error),
    })
  }
}
