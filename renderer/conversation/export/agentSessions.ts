import { type AgentSessionMessage, buildAgentSessionTopicId } from '@shared/data/agent'
import { isUniqueModelId, parseUniqueModelId } from '@shared/data/model'

import { toast } from '@renderer/components/kit'
import i18n from '@renderer/i18n'
import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { tellFailure } from '@renderer/services/tellFailure'

import { conversationToPlainText } from './copyConversation'
import { type ExportedMessage, messagesToMarkdown } from './messageMarkdown'
import { exportMarkdownContentAsFile } from './saveMarkdown'

interface ExportedSession {
  id: string
  agentId: string | null
  name?: string | null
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
      query: { limit: PAGE_SIZE, cursor },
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

const getAgentSessionExportTitle = ({ name }: ExportedSession): string =>
  name?.trim() || i18n.t('common.unnamed')

export async function agentSessionToMarkdown(
  session: ExportedSession,
  includesReasoning?: boolean,
  excludeCitations?: boolean,
  options?: SessionExportOptions,
): Promise<string> {
  const messages = await getAgentSessionMessagesForExport(session, options)
  const title = `# ${getAgentSessionExportTitle(session)}`
  if (messages.length === 0) return title
  return `${title}\n\n${await messagesToMarkdown(messages, includesReasoning, excludeCitations)}`
}

async function agentSessionToPlainText(
  session: ExportedSession,
  options?: SessionExportOptions,
): Promise<string> {
  const messages = await getAgentSessionMessagesForExport(session, options)
  return conversationToPlainText(getAgentSessionExportTitle(session), messages)
}

async function copy(session: ExportedSession, toText: () => Promise<string>, form: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(await toText())
    toast.success(i18n.t('message.copy.success'))
  } catch (error) {
    tellFailure(error, 'common.copy_failed', `Failed to copy agent session as ${form}`, {
      sessionId: session.id,
    })
  }
}

export const copyAgentSessionAsMarkdown = (session: ExportedSession, options?: SessionExportOptions) =>
  copy(session, () => agentSessionToMarkdown(session, undefined, undefined, options), 'markdown')

export const copyAgentSessionAsPlainText = (session: ExportedSession, options?: SessionExportOptions) =>
  copy(session, () => agentSessionToPlainText(session, options), 'plain text')

export async function exportAgentSessionAsMarkdown(
  session: ExportedSession,
  includesReasoning?: boolean,
  excludeCitations?: boolean,
  options?: SessionExportOptions,
): Promise<void> {
  let markdown: string
  try {
    markdown = await agentSessionToMarkdown(session, includesReasoning, excludeCitations, options)
  } catch (error) {
    tellFailure(error, 'chat.topics.export.failed', 'Failed to export agent session as markdown', {
      sessionId: session.id,
    })
    return
  }
  await exportMarkdownContentAsFile(getAgentSessionExportTitle(session), markdown)
}
