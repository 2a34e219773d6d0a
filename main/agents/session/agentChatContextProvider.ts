import { v7 } from 'uuid'

import {
  type Agent,
  type AgentSession,
  type AgentSessionMessage,
  extractAgentSessionId,
  isAgentSessionTopic,
} from '@shared/data/agent'
import { DataApiErrorFactory } from '@shared/data/api/errors'
import { getKnowledgeBaseIdsFromParts, type StoredUIMessage } from '@shared/data/message'

import { topicNamingService } from '../../ai/stream/naming/TopicNamingService'
import type { ChatContextProvider } from '../../ai/stream/turns/ChatContextProvider'
import { agentService } from '../../data/agent/AgentService'
import { agentSessionMessageService } from '../../data/agent/AgentSessionMessageService'
import { agentSessionService } from '../../data/agent/AgentSessionService'
import { prepareClaudeCodeWorkspaceDirectory } from '../settings/workspaceDirectory'
import { describeAgent } from './describeAgent'
import type { LiveSession } from './LiveSession'
import { prepareModel, reservedAnswer } from './prepareModel'
import { readChannelMode } from './sessionModes'

/** Prepares the turns of sessions: stores what is said, and reserves a message for the answer. */
export const createAgentChatContextProvider = (
  openSession: (sessionId: string) => LiveSession,
): ChatContextProvider => ({
  name: 'agent-session',
  canHandle: isAgentSessionTopic,
  async prepareDispatch(subscriber, request, { hasLiveStream, requireIdle, expectedAgentId }) {
    const { topicId, trigger } = request
    if (trigger !== 'submit-message') throw new Error(`An agent's session knows no "${trigger}"`)
    const session = agentSessionService.getById(extractAgentSessionId(topicId)!)
    const agent = getAgentOf(session, expectedAgentId)
    if (!agent.model) {
      return { blocked: { reason: 'agent-model', message: `Agent ${agent.name} has no model configured` } }
    }
    await prepareClaudeCodeWorkspaceDirectory(session)

    const live = openSession(session.id)
    const isBusy = live.isBusy || hasLiveStream
    if (isBusy && requireIdle)
      throw DataApiErrorFactory.resourceLocked('Session', session.id, 'a running turn')
    const {
      userMessageParts: parts = [],
      reasoningEffort = agent.configuration?.reasoning_effort ?? 'default',
      fastMode = false,
      headless = false,
    } = request
    if (parts.length === 0) throw new Error('A new message needs a content')
    const data = { parts }
    // Made in this order: of messages of one moment the ids tell which comes first.
    const question = { id: v7(), role: 'user' as const, data }
    const knowledgeBaseIds = getKnowledgeBaseIdsFromParts(parts)
    const channelMode = readChannelMode(session.id, headless)
    const reservation = {
      assistantMessageId: v7(),
      messageSnapshot: describeAgent(agent),
      headless,
      options: { modelId: agent.model, reasoningEffort, fastMode, knowledgeBaseIds, channelMode },
    }
    const reserved = agentSessionMessageService.saveMessages({
      sessionId: session.id,
      messages: [question, ...(isBusy ? [] : [reservedAnswer(reservation)])],
    })
    agentSessionService.announceChange(session.id)
    topicNamingService.maybeRenameAgentSessionFromFirstUserMessage(session.id, data)
    const userMessage = reserved[0]!
    const content = { ...reservation, userMessage }
    const shared = { reservedMessages: reserved.map(toReservedAgentUIMessage), userMessageId: userMessage.id }
    if (isBusy) {
      live.enqueue(content)
      return { ...shared, models: [], listeners: [subscriber] }
    }
    const turn = live.begin(content)
    return {
      ...shared,
      models: [prepareModel(live, turn)],
      listeners: [subscriber, ...live.listenersOf(turn)],
      abandon: () => {
        agentSessionMessageService.markMessagesError([content.assistantMessageId])
        void live.stop()
      },
    }
  },
})

function getAgentOf({ id, agentId }: AgentSession, expectedAgentId = agentId): Agent {
  const agent = agentId === null || agentId !== expectedAgentId ? null : agentService.getAgent(agentId)
  if (agent) return agent
  throw DataApiErrorFactory.notFound('Session', id)
}

/** The form in which a window shows a message before it has read it. */
function toReservedAgentUIMessage(message: AgentSessionMessage): StoredUIMessage {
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
