import {
  type AgentSessionMessage,
  type AgentSessionMessagesListQuery,
  buildAgentSessionTopicId,
  type CreateAgentSessionMessage,
  type UpdateAgentSessionMessage,
} from '@shared/data/agent'
import type { CursorPage } from '@shared/data/api/define'
import { DataApiErrorFactory } from '@shared/data/api/errors'
import {
  applyApprovalDecisions,
  type ApprovalDecision,
  mergeMessageRuntimeStats,
  type MessageData,
  type MessagePart,
  type MessageStats,
  projectMessagePartsForRenderer,
  restoreDeferredOutputs,
} from '@shared/data/message'
import type { SessionMessageHit } from '@shared/data/search'
import { and, desc, eq, isNotNull, type SQL, sql } from 'drizzle-orm'
import { v7, validate } from 'uuid'

import { loggerService } from '../../core/logger'
import { notifyDataApiDataChange } from '../api/dataChange'
import { defaultHandlersFor, withSqliteErrors } from '../db/constraints'
import { applicationDatabase, type DataSource, isOneOf, prepareOnce } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { textToSearch } from '../db/fullText'
import { cutPage, encodeCursor, parseCursor, parseNumberKey } from '../db/keysetCursor'
import { timesOf } from '../db/rows'
import { agentSessionMessageFileRefTable, agentSessionMessageTable } from '../db/schema'
import { withKeptFiles } from '../file/keptFileAddresses'
import { findFileRefsTx } from '../message/messageFileRefs'
import { registerDataService } from '../registry'
import { type MessageSearch, searchWithCursor } from '../search/searchWithCursor'
import { sessionMessages } from '../search/sessionMessages'
import { aiUsageRecordService } from '../usage/AiUsageRecordService'
import { agentSessionService } from './AgentSessionService'

const logger = loggerService.withContext('DataApi:AgentSessionMessageService')

const DEFAULT_PAGE_SIZE = 50
const MAX_PAGE_SIZE = 200

/** Whether a message is new or another one than before. */
type Change = 'membership' | 'projection'

interface RuntimeState {
  /** Absent: the stored one stays. */
  runtimeResumeToken?: string
  runtimeStats?: MessageStats
}

interface SaveOptions {
  /** Saves within a transaction of the caller's, and tells nobody. */
  db?: Tx
  /** The session must still belong to this agent. */
  expectedAgentId?: string
  /** Off by default: windows follow a running turn by themselves. */
  publishDataChange?: boolean
}

/** What is said in the sessions of agents. Every change also moves the time of the session. */
export class AgentSessionMessageService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  // ---- reading ----------------------------------------------------------------------------------------

  /** Newest first; without a cursor the page begins at `messageId`, if that is given. */
  listSessionMessages(
    sessionId: string,
    query: AgentSessionMessagesListQuery = {},
  ): CursorPage<AgentSessionMessage> {
    const db = this.database.getDb()
    agentSessionService.getById(sessionId)
    const limit = Math.min(query.limit ?? DEFAULT_PAGE_SIZE, MAX_PAGE_SIZE)
    const rows = readFrom(db, sessionId, query, limit + 1)
    const { page, last } = cutPage(rows, limit)
    const items = page.map(rowToEntity)
    return {
      items: query.deferToolOutputs ? items.map((item) => projectMessageForRenderer(item, sessionId)) : items,
      ...(last && { nextCursor: encodeCursor(last.createdAt, last.id) }),
    }
  }

  getSessionMessage(sessionId: string, messageId: string): AgentSessionMessage {
    return rowToEntity(getRow(this.database.getDb(), sessionId, messageId))
  }

  search({
    sessionId,
    ...search
  }: MessageSearch & { sessionId?: string }): Promise<CursorPage<SessionMessageHit>> {
    return searchWithCursor(this.database.getDb(), sessionMessages(sessionId), search)
  }

  /** With it the agent's program takes up the conversation. */
  getLastRuntimeResumeToken(sessionId: string): string | null {
    return queries(this.database.getDb()).lastToken.get({ sessionId })?.token ?? null
  }

  // ---- saving -----------------------------------------------------------------------------------------

  /** A message with a known id takes the place of that one. */
  saveMessage(
    { message, ...input }: { sessionId: string; message: CreateAgentSessionMessage } & RuntimeState,
    options?: SaveOptions,
  ): AgentSessionMessage {
    return this.saveMessages({ ...input, messages: [message] }, options)[0]!
  }

  /** All or none. */
  saveMessages(
    {
      sessionId,
      messages,
      ...runtime
    }: { sessionId: string; messages: CreateAgentSessionMessage[] } & RuntimeState,
    { db, expectedAgentId, publishDataChange = false }: SaveOptions = {},
  ): AgentSessionMessage[] {
    const saveTx = (tx: Tx) => {
      if (expectedAgentId !== undefined) assertExpectedAgentTx(tx, sessionId, expectedAgentId)
      const now = Date.now()
      // What is said later comes later, also when the clock was set back.
      const createdAt = Math.max(now, (queries(tx).newest.get({ sessionId })?.createdAt ?? 0) + 1)
      const saved = messages.map((message) =>
        upsertTx(tx, sessionId, { ...message, ...runtime }, { createdAt, updatedAt: now }),
      )
      agentSessionService.touchUpdatedAtTx(tx, sessionId, now)
      return saved
    }
    if (db) return saveTx(db).map(({ id }) => rowToEntity(getRow(db, sessionId, id)))
    const saved = this.database.withWriteTx(saveTx)
    const entities = saved.map(({ id }) => {
      // What its calls cost may have been recorded before there was a message.
      aiUsageRecordService.refreshMessageProjection({ kind: 'agent-session', id })
      return this.getSessionMessage(sessionId, id)
    })
    if (publishDataChange) {
      const idsOf = (change: Change) => saved.flatMap((item) => (item.change === change ? item.id : []))
      announce('membership', idsOf('membership'), sessionId)
      announce('projection', idsOf('projection'), sessionId)
    }
    return entities
  }

  updateSessionMessage(
    sessionId: string,
    messageId: string,
    { data }: UpdateAgentSessionMessage,
  ): AgentSessionMessage {
    return this.changeData(sessionId, messageId, () => data)!
  }

  replaceMessageParts(sessionId: string, messageId: string, parts: MessagePart[]): AgentSessionMessage {
    return this.changeData(sessionId, messageId, (data) => ({ ...data, parts }))!
  }

  /** False when nothing waits for this decision any more: it may come late or twice. */
  applyToolApprovalDecision(sessionId: string, messageId: string, decision: ApprovalDecision): boolean {
    if (!queries(this.database.getDb()).byId.get({ sessionId, id: messageId })) return false
    const message = this.changeData(sessionId, messageId, (data) => {
      const parts = applyApprovalDecisions(data.parts, [decision])
      return parts.some((part, index) => part !== data.parts[index]) ? { ...data, parts } : null
    })
    return message !== null
  }

  /** Null when `change` finds nothing to do. */
  private changeData(
    sessionId: string,
    messageId: string,
    change: (data: MessageData) => MessageData | null,
  ): AgentSessionMessage | null {
    const row = this.database.withWriteTx((tx) => {
      const changed = change(getRow(tx, sessionId, messageId).data)
      if (!changed) return null
      const data = withWholeOutputs(tx, sessionId, changed)
      const now = Date.now()
      tx.update(agentSessionMessageTable)
        .set({ data, searchableText: textOf(data), updatedAt: now })
        .where(eq(agentSessionMessageTable.id, messageId))
        .run()
      replaceFileRefsTx(tx, messageId, data)
      agentSessionService.touchUpdatedAtTx(tx, sessionId, now)
      return getRow(tx, sessionId, messageId)
    })
    if (!row) return null
    announce('projection', [messageId], sessionId)
    return rowToEntity(row)
  }

  deleteSessionMessage(sessionId: string, messageId: string): void {
    if (!messageId) throw DataApiErrorFactory.validation({ messageId: ['must not be empty'] })
    agentSessionService.getById(sessionId)
    this.database.withWriteTx((tx) => {
      getRow(tx, sessionId, messageId)
      tx.delete(agentSessionMessageTable).where(eq(agentSessionMessageTable.id, messageId)).run()
    })
    announce('membership', [messageId], sessionId)
  }

  /** Answers that nobody is writing any more, when the application has just started. */
  findPendingAssistantMessages(): { id: string; sessionId: string }[] {
    return queries(this.database.getDb()).pendingAnswers.all()
  }

  markMessagesError(ids: readonly string[]): void {
    if (ids.length === 0) return
    this.database
      .getDb()
      .update(agentSessionMessageTable)
      .set({ status: 'error' })
      .where(isOneOf(agentSessionMessageTable.id, ids))
      .run()
    announce('projection', [...ids])
  }
}

export const agentSessionMessageService = new AgentSessionMessageService()
registerDataService('AgentSessionMessageService', agentSessionMessageService)

/** Puts placeholders for the outputs of tools that are too large for a window. */
function projectMessageForRenderer(message: AgentSessionMessage, sessionId: string): AgentSessionMessage {
  if (message.role !== 'assistant') return message
  const { data, id } = message
  const parts = projectMessagePartsForRenderer(data.parts, buildAgentSessionTopicId(sessionId), id)
  return parts === data.parts ? message : { ...message, data: { ...data, parts } }
}

// ---- rows -----------------------------------------------------------------------------------------------

type MessageRow = typeof agentSessionMessageTable.$inferSelect

const queries = prepareOnce((db) => {
  const { placeholder } = sql
  const { id, sessionId, createdAt, status, role, runtimeResumeToken } = agentSessionMessageTable
  const messages = () => db.select().from(agentSessionMessageTable).$dynamic()
  const isOfSession = eq(sessionId, placeholder('sessionId'))
  const newestFirst = [desc(createdAt), desc(id)]
  const place = sql`(${placeholder('time')}, ${placeholder('id')})`
  const page = (isInPage: SQL) =>
    messages()
      .where(and(isOfSession, isInPage))
      .orderBy(...newestFirst)
      .limit(placeholder('count'))
      .prepare()
  return {
    byId: messages()
      .where(and(isOfSession, eq(id, placeholder('id'))))
      .prepare(),
    before: page(sql`(${createdAt}, ${id}) < ${place}`),
    from: page(sql`(${createdAt}, ${id}) <= ${place}`),
    newest: db
      .select({ createdAt })
      .from(agentSessionMessageTable)
      .where(isOfSession)
      .orderBy(...newestFirst)
      .limit(1)
      .prepare(),
    lastToken: db
      .select({ token: runtimeResumeToken })
      .from(agentSessionMessageTable)
      .where(and(isOfSession, isNotNull(runtimeResumeToken)))
      .orderBy(...newestFirst)
      .limit(1)
      .prepare(),
    pendingAnswers: db
      .select({ id, sessionId })
      .from(agentSessionMessageTable)
      .where(and(eq(status, 'pending'), eq(role, 'assistant')))
      .prepare(),
  }
})

function getRow(db: DbOrTx, sessionId: string, id: string): MessageRow {
  const row = queries(db).byId.get({ sessionId, id })
  if (!row) throw DataApiErrorFactory.notFound('Message', id)
  return row
}

/** Where a list can't begin as asked, it begins with the newest message. */
function readFrom(
  db: DbOrTx,
  sessionId: string,
  { cursor, messageId }: AgentSessionMessagesListQuery,
  count: number,
): MessageRow[] {
  const { byId, before, from } = queries(db)
  if (cursor) {
    const after = parseCursor(cursor, parseNumberKey)
    if (after) return before.all({ sessionId, time: after.key, id: after.id, count })
    logger.warn('Unusable cursor, starting from the newest page', { sessionId, cursor })
  } else if (messageId) {
    const anchor = byId.get({ sessionId, id: messageId })
    if (anchor) return from.all({ sessionId, time: anchor.createdAt, id: anchor.id, count })
    logger.warn('Session message anchor not found, falling back to newest page', { sessionId, messageId })
  }
  return before.all({ sessionId, time: Number.MAX_SAFE_INTEGER, id: '', count })
}

function assertExpectedAgentTx(db: DbOrTx, sessionId: string, agentId: string): void {
  if (agentSessionService.getByIdTx(db, sessionId).agentId === agentId) return
  throw DataApiErrorFactory.notFound('Session', sessionId)
}

function upsertTx(
  tx: Tx,
  sessionId: string,
  message: CreateAgentSessionMessage & RuntimeState,
  { createdAt, updatedAt }: { createdAt: number; updatedAt: number },
): { id: string; change: Change } {
  const { id = v7(), role, status = 'success', modelId, messageSnapshot, runtimeStats } = message
  if (!validate(id)) {
    throw DataApiErrorFactory.validation(
      { id: ['must be a UUID'] },
      'Agent session message id must be a UUID',
    )
  }
  const stored = queries(tx).byId.get({ sessionId, id })
  const data = withWholeOutputs(tx, sessionId, message.data)
  const values = {
    role,
    status,
    data,
    modelId,
    messageSnapshot,
    stats: mergeMessageRuntimeStats(stored?.stats, runtimeStats) ?? null,
    runtimeResumeToken: message.runtimeResumeToken,
    updatedAt,
  }
  withSqliteErrors(
    () =>
      stored
        ? tx
            .update(agentSessionMessageTable)
            .set({ ...values, searchableText: textOf(data) })
            .where(eq(agentSessionMessageTable.id, id))
            .run()
        : tx
            .insert(agentSessionMessageTable)
            .values({ ...values, id, sessionId, createdAt })
            .run(),
    {
      ...defaultHandlersFor('Message', id),
      foreignKey: () => DataApiErrorFactory.notFound('Session', sessionId),
    },
  )
  replaceFileRefsTx(tx, id, data)
  return { id, change: stored ? 'projection' : 'membership' }
}

/** For messages that bring their own times, in a session that nobody follows yet. */
export function insertSessionMessageTx(tx: Tx, values: typeof agentSessionMessageTable.$inferInsert): void {
  const { id } = tx
    .insert(agentSessionMessageTable)
    .values(values)
    .returning({ id: agentSessionMessageTable.id })
    .get()
  replaceFileRefsTx(tx, id, values.data)
}

const textOf = ({ parts }: MessageData) => textToSearch(agentSessionMessageTable, parts)

/** Windows send placeholders for outputs that were too large to reach them; the stored output takes their place. */
const withWholeOutputs = (tx: Tx, sessionId: string, data: MessageData): MessageData =>
  restoreDeferredOutputs(data, (id) => queries(tx).byId.get({ sessionId, id })?.data.parts)

/** The references keep the files of a message from being cleaned up. */
function replaceFileRefsTx(tx: Tx, messageId: string, data: MessageData): void {
  tx.delete(agentSessionMessageFileRefTable)
    .where(eq(agentSessionMessageFileRefTable.sourceId, messageId))
    .run()
  for (const ref of findFileRefsTx(tx, messageId, data)) {
    tx.insert(agentSessionMessageFileRefTable).values(ref).run()
  }
}

function rowToEntity(row: MessageRow): AgentSessionMessage {
  const { ftsRowid: _, ...fields } = row
  return { ...fields, data: withKeptFiles(row.data), ...timesOf(row) }
}

function announce(kind: Change, entityIds: string[], sessionId?: string): void {
  if (entityIds.length === 0) return
  const ofSession = sessionId && { params: { sessionId } }
  notifyDataApiDataChange([
    { endpoint: '/agent-sessions/:sessionId/messages', ...ofSession, kind, entityIds },
    { endpoint: '/agent-sessions/:sessionId/messages/:messageId', ...ofSession, entityIds },
  ])
}
