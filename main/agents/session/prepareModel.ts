import type { CreateAgentSessionMessage } from '@shared/data/agent'

import { topicNamingService } from '../../ai/stream/naming/TopicNamingService'
import {
  type AgentRuntimeTraceContext,
  deriveRootSpanId,
  startAiChildTurnSpan,
} from '../../ai/observability/turnSpans'
import { PersistenceListener } from '../../ai/stream/PersistenceListener'
import type { PreparedModel } from '../../ai/stream/StreamExecution'
import { nullStreamListener, type StreamListener } from '../../ai/stream/StreamListener'
import { application } from '../../core/application'
import { agentSessionService } from '../../data/agent/AgentSessionService'
import { AgentSessionMessageBackend } from './AgentSessionMessageBackend'
import type { Turn, TurnContent } from './Turn'

/** How a turn of an agent rides on a topic's stream. */

interface Session {
  id: string
  topicId: string
}

export function prepareModel(
  { id: sessionId, topicId }: Session,
  { id: turnId, content, abortController }: Turn,
): PreparedModel {
  const { assistantMessageId: messageId, options, messageSnapshot } = content
  const { modelId } = options
  const attributes = {
    'zs.topic_id': topicId,
    'zs.trigger': 'submit-message',
    'zs.model_id': modelId,
    'zs.role': 'assistant',
    'zs.agent_id': messageSnapshot.id,
    'zs.session_id': sessionId,
  }
  const { rootSpan } = startAiChildTurnSpan(
    'ai.turn',
    { attributes },
    { topicId, modelName: messageSnapshot.model?.name, sessionId, turnId },
    agentSessionService.ensureTraceId(sessionId),
  )
  return {
    modelId,
    abortController,
    rootSpan,
    request: {
      chatId: topicId,
      trigger: 'submit-message',
      messageId,
      runtime: { kind: 'agent-session', sessionId, turnId },
    },
  }
}

/** Where the program's own account of a turn belongs: its trace is that of the whole session. */
export function traceContextOf(
  { id: sessionId, topicId }: Session,
  { id: turnId, content }: Turn,
): AgentRuntimeTraceContext {
  const traceId = agentSessionService.ensureTraceId(sessionId)
  const modelName = content.messageSnapshot.model?.name
  return { topicId, modelName, traceId, rootSpanId: deriveRootSpanId(traceId), sessionId, turnId }
}

/** The message that waits for the answer. */
export const reservedAnswer = ({
  assistantMessageId: id,
  options: { modelId },
  messageSnapshot,
}: TurnContent): CreateAgentSessionMessage => ({
  id,
  role: 'assistant',
  status: 'pending',
  data: { parts: [] },
  modelId,
  messageSnapshot,
})

export function storeAnswer(
  { id: sessionId, topicId }: Session,
  content: TurnContent,
  readResumeToken: () => string | undefined,
): StreamListener {
  const { assistantMessageId, options, userMessage } = content
  const { modelId } = options
  return new PersistenceListener({
    topicId,
    modelId,
    backend: new AgentSessionMessageBackend({
      sessionId,
      assistantMessageId,
      modelId,
      readResumeToken,
      afterPersist(finalMessage) {
        if (!userMessage) return
        const turn = { sessionId, userMessage: userMessage.data, finalMessage }
        void topicNamingService.maybeRenameAgentSession(turn)
      },
    }),
    onPersistFailed: (error) =>
      application.get('AiStreamManager').broadcastTopicError(topicId, modelId, error),
  })
}

/** However it ends. */
export const followEnd = (sessionId: string, onEnd: () => void): StreamListener => ({
  ...nullStreamListener,
  id: `agent-runtime:${sessionId}`,
  onDone: onEnd,
  onPaused: onEnd,
  onError: onEnd,
})
