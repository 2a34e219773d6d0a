import type { AgentSessionMessage } from '@shared/data/agent'

import type { UiMessage } from '@renderer/services/messages/messageListItem'

/** A stored message of a session as the message views take it. */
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

/** A message that the main process has just stored, shown until it is read. */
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

/** Where the agent leaves what a flow in the background has written, for a while. */
export const AGENT_SESSION_FLOW_PARTS_CACHE_KEY = (sessionId: string, messageId: string) =>
  `agent.session.flow_parts.${sessionId}.${messageId}` as const
