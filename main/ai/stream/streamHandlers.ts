import { serializeError } from '@shared/ai/serializedError'
import { extractAgentSessionId } from '@shared/data/agent/topicId'
import { isPersistedToolOutput, isToolUIPart } from '@shared/data/message'
import type { aiStreamRoutes } from '@shared/ipc/aiStream'
import type { HandlersOf } from '@shared/ipc/define'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { agentSessionMessageService } from '../../data/agent/AgentSessionMessageService'
import { messageService } from '../../data/message/MessageService'
import { asAiRequest } from '../aiHandlers'
import { resolvePersistedToolOutput } from '../context/persistedOutputs'
import { nullStreamListener } from './StreamListener'
import { WebContentsListener } from './WebContentsListener'

const logger = loggerService.withContext('AiStreamRoutes')

const manager = () => application.get('AiStreamManager')

export const aiStreamHandlers: HandlersOf<typeof aiStreamRoutes> = {
  'ai.stream.open': (request, { senderId }) =>
    asAiRequest('ai.stream.open', () => {
      const subscriber = senderId ? new WebContentsListener(senderId, request.topicId) : nullStreamListener
      return manager().dispatch(subscriber, request)
    }),
  'ai.stream.attach': ({ topicId }, { senderId }) =>
    senderId ? manager().attach(senderId, topicId) : { status: 'not-found' },
  'ai.stream.detach': ({ topicId }, { senderId }) => {
    if (senderId) manager().removeListener(topicId, new WebContentsListener(senderId, topicId).id)
  },
  'ai.stream.abort': ({ topicId }) => manager().abort(topicId, 'user-requested'),
  'ai.tool.get_result': async ({ topicId, messageId, toolCallId }) => {
    const found =
      manager().getDeferredToolOutput(topicId, toolCallId) ?? findStoredOutput(topicId, messageId, toolCallId)
    if (!found) return { found: false }
    const { output } = found
    return {
      found: true,
      output: isPersistedToolOutput(output) ? await resolvePersistedToolOutput(output) : output,
    }
  },
  'ai.tool.respond_approval': (response, { senderId }) =>
    asAiRequest('ai.tool.respond_approval', () =>
      application.get('AiService').respondToolApproval(response, senderId),
    ),
}

function findStoredOutput(
  topicId: string,
  messageId: string,
  toolCallId: string,
): { output: unknown } | undefined {
  try {
    const sessionId = extractAgentSessionId(topicId)
    const message =
      sessionId === undefined
        ? messageService.getById(messageId)
        : agentSessionMessageService.getSessionMessage(sessionId, messageId)
    const { parts } = message.data
    const call = parts.find(
      (part) => isToolUIPart(part) && part.toolCallId === toolCallId && part.state === 'output-available',
    )
    return call && 'output' in call ? { output: call.output } : undefined
  } catch (error) {
    const details = { topicId, messageId, toolCallId, error: serializeError(error) }
    logger.warn('ai.tool.get_result persisted lookup failed', details)
    return undefined
  }
}
