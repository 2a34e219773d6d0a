import {
  type Agent,
  type AgentSession,
  type AgentSessionMessage,
  extractAgentSessionId,
  isAgentSessionTopic,
} from '@shared/data/agent'
import { DataApiErrorFactory } from '@shared/data/api/errors'
import {
  getKnowledgeBaseIdsFromParts,
  type MessageSnapshot,
  type StoredUIMessage,
} from '@shared/data/message'
import { parseUniqueModelId } from '@shared/data/model'

import { topicNamingService } from '../../ai/stream/naming/TopicNamingService'
import type { ChatContextProvider } from '../../ai/stream/turns/ChatContextProvider'
import { agentService } from '../../data/agent/AgentService'
import { agentSessionMessageService } from '../../data/agent/AgentSessionMessageService'
import { agentSessionService } from '../../data/agent/AgentSessionService'
import { prepareClaudeCodeWorkspaceDirectory } from '../settings/workspaceDirectory'
import type { LiveSession } from './LiveSession'

/** Prepares the turns of sessions: stores what is said, and reserves a message for the answer. */
export const createAgentChatContextProvider = (
  open: (session: AgentSession, agent: Agent) => LiveSession,
): ChatContextProvider => ({
  name: 'agent-session',
  canHandle: isAgentSessionTopic,
  async prepareDispatch(subscriber, request) {
    const { topicId, trigger } = request
    if (trigger !== 'submit-message') throw new Error(`An agent's session knows no "${trigger}"`)
    const session = agentSessionService.getById(extractAgentSessionId(topicId)!)
    const agent = session.agentId === null ? null : agentService.getAgent(session.agentId)
    if (!agent) throw DataApiErrorFactory.notFound('Agent', session.agentId ?? '')
    if (!agent.model) throw new Error(`Agent ${agent.id} has no model configured`)
    await prepareClaudeCodeWorkspaceDirectory(session)
    const {
      userMessageParts: parts = [],
      reasoningEffort = 'default',
      fastMode = false,
      headless = false,
    } = request
    const messageSnapshot = buildSnapshot(agent)
    const [userMessage, answer] = agentSessionMessageService.saveMessages({
      sessionId: session.id,
      messages: [
        { role: 'user', data: { parts } },
        { role: 'assistant', status: 'pending', data: { parts: [] }, modelId: agent.model, messageSnapshot },
      ],
    })
    topicNamingService.maybeRenameAgentSessionFromFirstUserMessage(session.id, userMessage!.data)
    const { turn, listeners } = open(session, agent).begin({
      assistantMessageId: answer!.id,
      userMessage,
      messageSnapshot,
      headless,
      options: {
        modelId: agent.model,
        reasoningEffort,
        fastMode,
        knowledgeBaseIds: getKnowledgeBaseIdsFromParts(parts),
      },
    })
    return {
      models: [
        {
          modelId: agent.model,
          abortController: turn.abortController,
          request: {
            chatId: topicId,
            trigger,
            messageId: answer!.id,
            runtime: { kind: 'agent-session', sessionId: session.id, turnId: turn.id },
          },
        },
      ],
      listeners: [subscriber, ...listeners],
      reservedMessages: [userMessage!, answer!].map(toReservedAgentUIMessage),
      userMessageId: userMessage!.id,
    }
  },
})

function buildSnapshot({ id, name, model, modelName, configuration }: Agent): MessageSnapshot {
  const { providerId, modelId } = parseUniqueModelId(model!)
  return {
    id,
    name,
    emoji: configuration?.avatar,
    model: { id: modelId, name: modelName ?? modelId, provider: providerId },
  }
}

/** The form in which a window shows a message before it has read it. */
export function toReservedAgentUIMessage(message: AgentSessionMessage): StoredUIMessage {
  const { id, role, data, status, createdAt, modelId, messageSnapshot, stats } = message
  const { totalTokens } = stats ?? {}
  return {
    id,
    role,
    parts: data.parts,
    metadata: {
      parentId: null,
      status,
      createdAt,
      ...(modelId && { modelId }),
      ...(messageSnapshot && { messageSnapshot }),
      ...(stats && { stats }),
      ...(totalTokens && { totalTokens }),
    },
  }
}
