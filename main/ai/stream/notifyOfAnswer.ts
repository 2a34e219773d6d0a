import { serializeError } from '@shared/ai/serializedError'
import { extractAgentSessionId } from '@shared/data/agent/topicId'

import { t } from '../../core/i18n'
import { loggerService } from '../../core/logger'
import { agentSessionService } from '../../data/agent/AgentSessionService'
import { topicService } from '../../data/topic/TopicService'
import { notifyAbsentUser } from '../../services/desktop/notificationService'
import { belongsToTurn, isRendererListener, nullStreamListener, type StreamListener } from './StreamListener'
import type { TopicStream } from './TopicStream'

const logger = loggerService.withContext('AiStreamManager')

/** Says on the desktop that a conversation has its answer, or gets none, but not what it is: others may see the screen. */
export const notifyOfAnswer = (stream: TopicStream): void =>
  notify(stream, t(stream.status === 'error' ? 'notification.answer_failed' : 'notification.answer_finished'))

/** An answer does not go on before the user has allowed or answered something. */
export const notifyOfRequest = (stream: TopicStream): void => notify(stream, t('notification.answer_waits'))

function notify(stream: TopicStream, message: string): void {
  if (stream.getListeners().some(answersElsewhere)) return
  const { topicId } = stream
  try {
    notifyAbsentUser('assistant', { ...describe(topicId), message })
  } catch (error) {
    // The answer itself goes on.
    logger.warn('Failed to tell of an answer', { topicId, error: serializeError(error) })
  }
}

function describe(topicId: string): { title: string; path: string } {
  const sessionId = extractAgentSessionId(topicId)
  return sessionId === undefined
    ? { title: topicService.getById(topicId).name, path: `/app/chat?${new URLSearchParams({ topicId })}` }
    : {
        title: agentSessionService.getById(sessionId).name,
        path: `/app/agents?${new URLSearchParams({ sessionId })}`,
      }
}

/** A chat program, a caller of the gateway or planned work has asked, not the user. */
const answersElsewhere = (listener: StreamListener): boolean =>
  !isRendererListener(listener) && !belongsToTurn(listener) && listener !== nullStreamListener
