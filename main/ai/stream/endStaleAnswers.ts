import { serializeError } from '@shared/ai/serializedError'

import { loggerService } from '../../core/logger'
import { messageService } from '../../data/message/MessageService'
import { closeParts } from '../requests/messages/endings'
import { recoverAnswer, removeJournals } from './AnswerJournal'

const logger = loggerService.withContext('AiStreamManager')

/** The journals of answers in ordinary topics. */
export const MESSAGE_JOURNALS = 'message'

/** At start: nobody is writing these answers any more, the program ended in the middle of them. */
export function endStaleAnswers(): void {
  try {
    const ids = messageService.findPendingAssistantMessageIds()
    if (ids.length > 0) {
      logger.info('Reconciling crash-orphaned pending assistant messages', { count: ids.length })
      for (const id of ids) endStaleAnswer(id)
      messageService.markMessagesError(ids)
    }
    removeJournals(MESSAGE_JOURNALS)
  } catch (error) {
    logger.error('Failed to reconcile stale pending messages', serializeError(error))
  }
}

function endStaleAnswer(messageId: string): void {
  try {
    const { parts: begun } = messageService.getById(messageId).data
    const { parts, endedAt } = recoverAnswer({ kind: MESSAGE_JOURNALS, messageId }, begun)
    messageService.update(messageId, { data: { parts: closeParts(parts, 'error', endedAt) } })
  } catch (error) {
    logger.error('What was said of an answer can not be recovered', {
      messageId,
      error: serializeError(error),
    })
  }
}
