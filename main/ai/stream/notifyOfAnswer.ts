import { extractAgentSessionId } from '@shared/data/agent/topicId'

import { t } from '../../core/i18n'
import { agentSessionService } from '../../data/agent/AgentSessionService'
import { topicService } from '../../data/topic/TopicService'
import { notifyAbsentUser } from '../../services/desktop/notificationService'
import { belongsToTurn, isRendererListener, nullStreamListener, type StreamListener } from './StreamListener'
import type { TopicStream } from './TopicStream'

/** Says on the desktop that a conversation has its answer, but not what it is: others may see the screen. */
export function notifyOfAnswer(stream: TopicStream): void {
  if (stream.getListeners().some(answersElsewhere)) return
  const { topicId } = stream
  const sessionId = extractAgentSessionId(topicId)
  const [title, path] =
    sessionId === undefined
      ? [topicService.getById(topicId).name, `/app/chat?${new URLSearchParams({ topicId })}`]
      : [agentSessionService.getById(sessionId).name, `/app/agents?${new URLSearchParams({ sessionId })}`]
  notifyAbsentUser('assistant', { title, message: t('notification.answer_finished'), path })
}

/** A chat program, a caller of the gateway or planned work has asked, not the user. */
const answersElsewhere = (listener: StreamListener): boolean =>
  !isRendererListener(listener) && !belongsToTurn(listener) && listener !== nullStreamListener
