import { serializeError } from '@shared/ai/serializedError'

import { closeParts } from '../../ai/requests/messages/endings'
import { recoverAnswer, removeJournals } from '../../ai/stream/AnswerJournal'
import { loggerService } from '../../core/logger'
import { agentSessionMessageService } from '../../data/agent/AgentSessionMessageService'
import { SESSION_JOURNALS } from './AgentSessionMessageBackend'

const logger = loggerService.withContext('AgentSessionRuntimeService')

/** At start: the program ended in the middle of these answers. What was said of them is kept. */
export function endStaleSessionAnswers(): void {
  try {
    const pending = agentSessionMessageService.findPendingAssistantMessages()
    if (pending.length > 0) {
      logger.info('Reconciling crash-orphaned pending agent-session messages', { count: pending.length })
      for (const message of pending) endStaleAnswer(message)
      agentSessionMessageService.markMessagesError(pending.map(({ id }) => id))
    }
    removeJournals(SESSION_JOURNALS)
  } catch (error) {
    logger.error('Failed to reconcile stale pending agent-session messages', serializeError(error))
  }
}

function endStaleAnswer({ id: messageId, sessionId }: { id: string; sessionId: string }): void {
  try {
    const { parts: begun } = agentSessionMessageService.getSessionMessage(sessionId, messageId).data
    const { parts, endedAt } = recoverAnswer({ kind: SESSION_JOURNALS, messageId }, begun)
    agentSessionMessageService.replaceMessageParts(sessionId, messageId, closeParts(parts, 'error', endedAt))
  } catch (error) {
    logger.error('What was said of an answer can not be recovered', {
      messageId,
      error: serializeError(error),
    })
  }
}
