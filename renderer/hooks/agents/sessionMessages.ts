import type { AgentSessionMessage } from '@shared/data/agent'

import type { UiMessage } from '@renderer/services/messages/messageListItem'

/** Converts a stored message of an agent session to the form that the message views use. */
export function toAgentSessionUIMessage(message: AgentSessionMessage): UiMessage {
  const { id, role, data, status, modelId, messageSnapshot, stats, createdAt, updatedAt } = message
  return {
    id,
    role,
    parts: data.parts ?? [],
    metadata: {
      ...(createdAt && { createdAt }),
      ...(updatedAt && { updatedAt }),
      status,
      ...(modelId && { modelId }),
      ...(messageSnapshot && { messageSnapshot }),
      ...(stats && { stats }),
    },
  }
}

/** Converts a message that the main process has just stored, to show it before it is read from the database. */
export function reservedUIMessageToAgentSessionMessage(
  sessionId: string,
  { id, role, parts, metadata = {} }: UiMessage,
): AgentSessionMessage {
  const { createdAt = new Date().toISOString() } = metadata
  const isPlaceholder = role === 'assistant' && !parts?.length
  return {
    id,
    sessionId,
    role,
    data: { parts: parts ?? [] },
    searchableText: '',
    status: metadata.status ?? (isPlaceholder ? 'pending' : 'success'),
    modelId: metadata.modelId ?? null,
    messageSnapshot: metadata.messageSnapshot ?? null,
    stats: metadata.stats ?? null,
    runtimeResumeToken: null,
    createdAt,
    updatedAt: createdAt,
  }
}

/** Cache key of the message parts that background subagents write, until the stored message has them. */
export const AGENT_SESSION_FLOW_PARTS_CACHE_KEY = (sessionId: string, messageId: string) =>
  `agent.session.flow_parts.${sessionId}.${messageId}` as const
