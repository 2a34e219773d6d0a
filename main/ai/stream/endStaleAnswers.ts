import { serializeError } from '@shared/ai/serializedError'

import { loggerService } from '../../core/logger'
import { messageService } from '../../data/message/MessageService'
import { finalizeInterruptedParts } from '../requests/messages/endings'

const logger = loggerService.withContext('AiStreamManager')

/** At start: nobody is writing these answers any more, the program ended in the middle of them. */
export function endStaleAnswers(): void {
  try {
    const ids = messageService.findPendingAssistantMessageIds()
    if (ids.length === 0) return
    logger.info('Reconciling crash-orphaned pending assistant messages', { count: ids.length })
    messageService.markMessagesError(ids)
    for (const id of ids) {
      const parts = finalizeInterruptedParts(messageService.getById(id).data.parts, 'error')
      messageService.update(id, { data: { parts } })
    }
  } catch (error) {
    logger.error('Failed to reconcile stale pending messages', serializeError(error))
  }
}
