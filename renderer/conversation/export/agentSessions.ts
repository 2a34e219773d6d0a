import { type AgentSessionMessage, buildAgentSessionTopicId } from '@shared/data/agent'
import { isUniqueModelId, parseUniqueModelId } from '@shared/data/model'

import { dataApiService } from '@renderer/services/dataApi/DataApiService'

import { type ExportedMessage } from './messageMarkdown'

interface ExportedSession {
  id: string
  agentId: string | null
}

type ModelSnapshot = NonNullable<NonNullable<AgentSessionMessage['messageSnapshot']>['model']>

interface SessionExportOptions {
  /** For answers that don't say who gave them. */
  modelFallback?: ModelSnapshot
  /** Whole pages are read, so that there may be some more. */
  maxMessages?: number
}

/** A message of a session in the form that all exports read. */
function agentSessionMessageToExportView(
  row: AgentSessionMessage,
  agentId: string | null,
  modelFallback?: ModelSnapshot,
) {
  const { id, sessionId, role, status, createdAt, updatedAt, data } = row
  return {
    id,
    role,
    createdAt,
    updatedAt,
    status,
    topicId: buildAgentSessionTopicId(sessionId),
    assistantId: agentId ?? undefined,
    modelId: row.modelId ?? undefined,
    model: modelOf(row, modelFallback),
    messageSnapshot: row.messageSnapshot ?? undefined,
    stats: row.stats ?? undefined,
    parts: data.parts ?? [],
  } satisfies ExportedMessage & Record<string, unknown>
}

function modelOf(
  { role, modelId, messageSnapshot }: AgentSessionMessage,
  fallback?: ModelSnapshot,
): ModelSnapshot | undefined {
  if (messageSnapshot?.model) return messageSnapshot.model
  if (isUniqueModelId(modelId)) {
    const { providerId: provider, modelId: id } = parseUniqueModelId(modelId)
    return { id, name: id, provider }
  }
  return role === 'assistant' ? fallback : undefined
}

const PAGE_SIZE = 200

/** Oldest first. */
export async function readAgentSessionMessages(
  sessionId: string,
  maxMessages = Infinity,
): Promise<AgentSessionMessage[]> {
  const newestFirst: AgentSessionMessage[] = []
  let cursor: string | undefined
  do {
    const { items, nextCursor } = await dataApiService.get('/agent-sessions/:sessionId/messages', {
      params: { sessionId },
      query: { limit: PAGE_SIZE, deferToolOutputs: true, cursor },
    })
    newestFirst.push(...items)
    cursor = nextCursor
  } while (cursor && newestFirst.length < maxMessages)
  return newestFirst.toReversed()
}

export async function getAgentSessionMessagesForExport(
  { id, agentId }: ExportedSession,
  { modelFallback, maxMessages }: SessionExportOptions = {},
) {
  const messages = await readAgentSessionMessages(id, maxMessages)
  return messages.map((row) => agentSessionMessageToExportView(row, agentId, modelFallback))
}
