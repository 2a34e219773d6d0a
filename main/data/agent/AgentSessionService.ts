import type {
  AgentSession,
  AgentSessionWorkspaceSource,
  CreateAgentSession,
  UpdateAgentSession,
} from '@shared/data/agent'
import type { CursorPage } from '@shared/data/api/define'
import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { Anchor, Move } from '@shared/data/api/order'
import type { EntitySearchHit } from '@shared/data/entity'
import { and, desc, eq, gte, inArray, isNotNull, or, type SQL, sql } from 'drizzle-orm'
import { randomBytes } from 'node:crypto'
import { v4 } from 'uuid'

import { Emitter } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { notifyDataApiDataChange } from '../api/dataChange'
import { applicationDatabase, containsText, type DataSource, isOneOf, prepareOnce } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { leaveIndexToUpkeepTx } from '../db/fullText'
import { moveRows } from '../db/moveRows'
import { insertWithOrderKey } from '../db/orderKeys'
import { changesOf, nullsToUndefined, timesOf, timestampToISO } from '../db/rows'
import {
  agentSessionMessageTable,
  agentSessionTable,
  agentTable,
  agentWorkspaceTable,
  pinTable,
} from '../db/schema'
import { decodePinnedListCursor, readPinnedList } from '../pin/pinnedList'
import { pinService } from '../pin/PinService'
import { registerDataService } from '../registry'
import { assertActiveAgentTx, isLiveAgent } from './agentRows'
import { agentTaskService } from './AgentTaskService'
import { type AgentWorkspaceRow, agentWorkspaceService, rowToAgentWorkspace } from './AgentWorkspaceService'

const logger = loggerService.withContext('DataApi:AgentSessionService')

const DEFAULT_LIMIT = 50
const MAX_LIMIT = 200

interface ListAgentSessions {
  limit?: number
  cursor?: string
  agentId?: string
}

type AgentSessionSearchHit = EntitySearchHit<'session', { sessionId: string; agentId?: string }>

/** What a transaction deleted, and the tasks that had a session among it. */
interface SessionDeletion {
  deletedIds: string[]
  taskScheduleIds: string[]
}

/** The conversations with agents, each in a workspace. */
export class AgentSessionService {
  private readonly deleted = new Emitter<string[]>()
  /** With the ids, once they are gone: whoever works for a session gives up. */
  readonly onDidDelete = this.deleted.event

  constructor(private readonly database: DataSource = applicationDatabase) {}

  // ---- reading ----------------------------------------------------------------------------------------

  getById(id: string): AgentSession {
    return this.getByIdTx(this.database.getDb(), id)
  }

  getByIdTx(tx: DbOrTx, id: string): AgentSession {
    return rowToSession(getRow(tx, id))
  }

  getLatestUpdated(): AgentSession | null {
    const row = queries(this.database.getDb()).latest.get()
    return row ? rowToSession(row) : null
  }

  /** Pinned sessions first, then the others in their own order. */
  listByCursor({ limit = DEFAULT_LIMIT, cursor, agentId }: ListAgentSessions = {}): CursorPage<AgentSession> {
    const { pinned, others } = queries(this.database.getDb())
    const ofAgent = { agentId: agentId ?? null }
    const place = (row: SessionRow) => ({ ...row, id: row.session.id, orderKey: row.session.orderKey })
    const page = readPinnedList(Math.min(limit, MAX_LIMIT), decodePinnedListCursor(cursor, 'agent-session'), {
      readPinned: (after, count) =>
        pinned
          .all({ ...after, ...ofAgent, count })
          .map((row) => ({ ...place(row), pinOrderKey: row.pinOrderKey })),
      readOthers: (after, count) => others.all({ ...after, ...ofAgent, count }).map(place),
    })
    return { ...page, items: page.items.map(rowToSession) }
  }

  search({ q, limit, updatedAtFrom = 0 }: { q: string; limit: number; updatedAtFrom?: number }) {
    const db = this.database.getDb()
    const rows = db
      .select({ session: agentSessionTable, agentName: agentTable.name })
      .from(agentSessionTable)
      .leftJoin(agentTable, and(eq(agentTable.id, agentSessionTable.agentId), isLiveAgent))
      .where(
        and(containsText(db, agentSessionTable.name, q), gte(agentSessionTable.updatedAt, updatedAtFrom)),
      )
      .orderBy(desc(agentSessionTable.updatedAt), agentSessionTable.id)
      .limit(Math.min(limit, MAX_LIMIT))
      .all()
    return rows.map(({ session: { id, name, agentId, updatedAt }, agentName }): AgentSessionSearchHit => ({
      type: 'session',
      id,
      title: name,
      ...(agentName !== null && { subtitle: agentName }),
      updatedAt: timestampToISO(updatedAt),
      target: { sessionId: id, ...(agentId !== null && { agentId }) },
    }))
  }

  // ---- writing ----------------------------------------------------------------------------------------

  create(input: CreateAgentSession): AgentSession {
    const id = v4()
    this.database.withWriteTx((tx) => this.createTx(tx, id, input))
    logger.info('Created session', { id, agentId: input.agentId })
    announce('membership', [id])
    return this.getById(id)
  }

  /** At the head of the list. */
  createTx(tx: Tx, id: string, { agentId, name, description, workspace }: CreateAgentSession): void {
    assertActiveAgentTx(tx, agentId)
    const createdAt = Date.now()
    const workspaceId =
      workspace.type === 'system'
        ? agentWorkspaceService.createSystemWorkspaceForSessionTx(tx, { sessionId: id, createdAt }).id
        : getUserWorkspaceIdTx(tx, workspace.workspaceId)
    insertWithOrderKey(
      tx,
      agentSessionTable,
      { id, agentId, name, description, workspaceId, createdAt, updatedAt: createdAt },
      { position: 'first' },
    )
  }

  /** A new name counts as chosen by a person unless the input says otherwise. */
  update(id: string, input: UpdateAgentSession): AgentSession {
    const change = this.database.withWriteTx((tx) => {
      const { session } = getRow(tx, id)
      const { name, description, agentId } = input
      const isNameManuallyEdited = input.isNameManuallyEdited ?? (name === undefined ? undefined : true)
      const changes = changesOf(session, { name, isNameManuallyEdited, description, agentId })
      if (!changes) return null
      if (changes.agentId) assertActiveAgentTx(tx, changes.agentId)
      // The task belongs to the agent that the session leaves.
      const leftTask = changes.agentId ? session.taskScheduleId : null
      writeTx(tx, id, leftTask ? { ...changes, taskScheduleId: null } : changes)
      return { leftTask }
    })
    if (change) {
      logger.info('Updated session', { id, changes: Object.keys(input) })
      announce('projection', [id])
      if (change.leftTask) notifyTasks([change.leftTask])
    }
    return this.getById(id)
  }

  /** Refused once there are messages: they speak of the files in the old workspace. */
  setWorkspace(id: string, source: AgentSessionWorkspaceSource): AgentSession {
    const isChanged = this.database.withWriteTx((tx) => this.setWorkspaceTx(tx, id, source))
    if (isChanged) announce('projection', [id])
    return this.getById(id)
  }

  setWorkspaceTx(tx: Tx, id: string, source: AgentSessionWorkspaceSource): boolean {
    const { session, workspace: old } = getRow(tx, id)
    if (queries(tx).anyMessage.get({ id })) {
      throw DataApiErrorFactory.invalidOperation(
        'update session workspace',
        'workspace cannot be changed after messages are sent',
      )
    }
    if (source.type === 'system') {
      if (old.type === 'system') return false
      const { createdAt } = session
      const own = agentWorkspaceService.createSystemWorkspaceForSessionTx(tx, { sessionId: id, createdAt })
      writeTx(tx, id, { workspaceId: own.id })
      return true
    }
    const { id: workspaceId } = agentWorkspaceService.getRowByIdTx(tx, source.workspaceId)
    if (workspaceId === old.id) return false
    writeTx(tx, id, { workspaceId })
    if (old.type === 'system') agentWorkspaceService.deleteByIdTx(tx, old.id)
    return true
  }

  /** With every change of its messages. */
  touchUpdatedAtTx(tx: DbOrTx, id: string, updatedAt: number): void {
    tx.update(agentSessionTable).set({ updatedAt }).where(eq(agentSessionTable.id, id)).run()
  }

  /** Lists by date begin with the session that was written in last. */
  announceChange(id: string): void {
    announce('projection', [id])
  }

  /** Made once; a session keeps its trace for life. */
  ensureTraceId(id: string): string {
    const made = randomBytes(16).toString('hex')
    const traceId = this.database.withWriteTx((tx) => {
      const known = getRow(tx, id).session.traceId
      if (known) return known
      writeTx(tx, id, { traceId: made })
      return made
    })
    if (traceId === made) announce('projection', [id])
    return traceId
  }

  reorder(id: string, anchor: Anchor): void {
    this.reorderBatch([{ id, anchor }])
  }

  reorderBatch(moves: Move[]): void {
    if (moves.length === 0) return
    this.database.withWriteTx((tx) => moveRows(tx, 'Session', agentSessionTable, moves))
    announce(
      'projection',
      moves.map((move) => move.id),
    )
  }

  // ---- the session that the runs of a task share ------------------------------------------------------

  getByTaskScheduleId(taskScheduleId: string): AgentSession | null {
    const row = queries(this.database.getDb()).ofTask.get({ taskScheduleId })
    return row ? rowToSession(row) : null
  }

  /** False when the session belongs to another agent, or either side is bound already. */
  bindTaskScheduleTx(
    tx: Tx,
    {
      sessionId,
      taskScheduleId,
      expectedAgentId,
    }: { sessionId: string; taskScheduleId: string; expectedAgentId: string },
  ): boolean {
    const { session } = getRow(tx, sessionId)
    if (session.agentId !== expectedAgentId || session.taskScheduleId !== null) return false
    if (queries(tx).ofTask.get({ taskScheduleId })) return false
    writeTx(tx, sessionId, { taskScheduleId })
    return true
  }

  clearTaskScheduleTx(tx: Tx, taskScheduleId: string): boolean {
    return unbindTx(tx, eq(agentSessionTable.taskScheduleId, taskScheduleId)).length > 0
  }

  /** Answers the tasks that had a session of the agent. */
  clearTaskSchedulesForAgentTx(tx: Tx, agentId: string): string[] {
    return unbindTx(tx, eq(agentSessionTable.agentId, agentId))
  }

  // ---- deleting ---------------------------------------------------------------------------------------

  delete(id: string): void {
    this.afterDeletion(this.database.withWriteTx((tx) => this.deleteTx(tx, id)))
  }

  deleteTx(tx: Tx, id: string): SessionDeletion {
    getRow(tx, id)
    return deleteSessionsTx(tx, eq(agentSessionTable.id, id))
  }

  deleteByIds(ids: string[]): { deletedIds: string[] } {
    if (ids.length === 0) return { deletedIds: [] }
    const deletion = this.database.withWriteTx((tx) =>
      deleteSessionsTx(tx, isOneOf(agentSessionTable.id, ids)),
    )
    this.afterDeletion(deletion)
    return { deletedIds: deletion.deletedIds }
  }

  deleteByAgentId(agentId: string): { deletedIds: string[] } {
    const deletion = this.database.withWriteTx((tx) => this.deleteByAgentIdTx(tx, agentId))
    this.afterDeletion(deletion)
    return { deletedIds: deletion.deletedIds }
  }

  deleteByAgentIdTx(tx: Tx, agentId: string, { validateAgent = true } = {}): SessionDeletion {
    if (validateAgent) assertActiveAgentTx(tx, agentId)
    return deleteSessionsTx(tx, eq(agentSessionTable.agentId, agentId))
  }

  /** Deletes one of the user's workspaces with its sessions. */
  deleteWorkspaceCascade(workspaceId: string): { deletedIds: string[] } {
    const deletion = this.database.withWriteTx((tx) => {
      agentWorkspaceService.getRowByIdTx(tx, workspaceId)
      const sessions = deleteSessionsTx(tx, eq(agentSessionTable.workspaceId, workspaceId))
      agentWorkspaceService.deleteByIdTx(tx, workspaceId)
      return sessions
    })
    agentWorkspaceService.afterDeletion(workspaceId)
    this.afterDeletion(deletion)
    return { deletedIds: deletion.deletedIds }
  }

  /** For whoever deleted sessions in a transaction of their own, once that is committed. */
  afterDeletion({ deletedIds, taskScheduleIds }: SessionDeletion): void {
    notifyTasks(taskScheduleIds)
    if (deletedIds.length === 0) return
    logger.info('Deleted sessions', { count: deletedIds.length })
    this.deleted.fire(deletedIds)
    announce('membership', deletedIds)
  }
}

export const agentSessionService = new AgentSessionService()
registerDataService('AgentSessionService', agentSessionService)

interface SessionRow {
  session: typeof agentSessionTable.$inferSelect
  workspace: AgentWorkspaceRow
}

const queries = prepareOnce((db) => {
  const { placeholder } = sql
  const columns = { session: agentSessionTable, workspace: agentWorkspaceTable }
  const isInWorkspace = eq(agentWorkspaceTable.id, agentSessionTable.workspaceId)
  const sessions = () =>
    db.select(columns).from(agentSessionTable).innerJoin(agentWorkspaceTable, isInWorkspace).$dynamic()
  const isOfAgent = sql`${agentSessionTable.agentId} is coalesce(${placeholder('agentId')}, ${agentSessionTable.agentId})`
  const isSessionPin = eq(pinTable.entityType, 'session')
  const after = sql`(${placeholder('orderKey')}, ${placeholder('id')})`
  const count = placeholder('count')
  return {
    byId: sessions()
      .where(eq(agentSessionTable.id, placeholder('id')))
      .prepare(),
    ofTask: sessions()
      .where(eq(agentSessionTable.taskScheduleId, placeholder('taskScheduleId')))
      .prepare(),
    latest: sessions().orderBy(desc(agentSessionTable.updatedAt), agentSessionTable.id).limit(1).prepare(),
    pinned: db
      .select({ ...columns, pinOrderKey: pinTable.orderKey })
      .from(pinTable)
      .innerJoin(agentSessionTable, eq(agentSessionTable.id, pinTable.entityId))
      .innerJoin(agentWorkspaceTable, isInWorkspace)
      .where(and(isSessionPin, isOfAgent, sql`(${pinTable.orderKey}, ${agentSessionTable.id}) > ${after}`))
      .orderBy(pinTable.orderKey, agentSessionTable.id)
      .limit(count)
      .prepare(),
    others: sessions()
      .where(
        and(
          isOfAgent,
          sql`(${agentSessionTable.orderKey}, ${agentSessionTable.id}) > ${after}`,
          sql`${agentSessionTable.id} not in ${db.select({ id: pinTable.entityId }).from(pinTable).where(isSessionPin)}`,
        ),
      )
      .orderBy(agentSessionTable.orderKey, agentSessionTable.id)
      .limit(count)
      .prepare(),
    anyMessage: db
      .select({ id: agentSessionMessageTable.id })
      .from(agentSessionMessageTable)
      .where(eq(agentSessionMessageTable.sessionId, placeholder('id')))
      .limit(1)
      .prepare(),
  }
})

function getRow(db: DbOrTx, id: string): SessionRow {
  const row = queries(db).byId.get({ id })
  if (!row) throw DataApiErrorFactory.notFound('Session', id)
  return row
}

function getUserWorkspaceIdTx(tx: Tx, id: string): string {
  if (agentWorkspaceService.getRowByIdTx(tx, id, { includeSystem: true }).type === 'user') return id
  throw DataApiErrorFactory.invalidOperation(
    'create session',
    'workspace source must reference a user workspace',
  )
}

function writeTx(tx: Tx, id: string, changes: Partial<typeof agentSessionTable.$inferInsert>): void {
  tx.update(agentSessionTable).set(changes).where(eq(agentSessionTable.id, id)).run()
}

function unbindTx(tx: Tx, sessions: SQL): string[] {
  const isBound = and(sessions, isNotNull(agentSessionTable.taskScheduleId))
  const bound = tx
    .select({ id: agentSessionTable.taskScheduleId })
    .from(agentSessionTable)
    .where(isBound)
    .all()
  tx.update(agentSessionTable).set({ taskScheduleId: null }).where(isBound).run()
  return bound.flatMap(({ id }) => id ?? [])
}

/** With their messages, their pins and the workspaces that were made for them. */
function deleteSessionsTx(tx: Tx, sessions: SQL): SessionDeletion {
  const ownWorkspaces = tx
    .select({ id: agentWorkspaceTable.id })
    .from(agentSessionTable)
    .innerJoin(agentWorkspaceTable, eq(agentWorkspaceTable.id, agentSessionTable.workspaceId))
    .where(and(sessions, eq(agentWorkspaceTable.type, 'system')))
    .all()
    .map(({ id }) => id)
  const isDeleted = or(sessions, isOneOf(agentSessionTable.workspaceId, ownWorkspaces))
  const deletedSessions = tx.select({ id: agentSessionTable.id }).from(agentSessionTable).where(isDeleted)
  leaveIndexToUpkeepTx(
    tx,
    agentSessionMessageTable,
    inArray(agentSessionMessageTable.sessionId, deletedSessions),
  )
  const deleted = tx
    .delete(agentSessionTable)
    .where(isDeleted)
    .returning({ id: agentSessionTable.id, taskScheduleId: agentSessionTable.taskScheduleId })
    .all()
  for (const id of new Set(ownWorkspaces)) agentWorkspaceService.deleteByIdTx(tx, id)
  const deletedIds = deleted.map(({ id }) => id)
  pinService.purgeForEntitiesTx(tx, 'session', deletedIds)
  return { deletedIds, taskScheduleIds: deleted.flatMap(({ taskScheduleId }) => taskScheduleId ?? []) }
}

function rowToSession({ session, workspace }: SessionRow): AgentSession {
  const { taskScheduleId: _, ...row } = session
  return {
    ...nullsToUndefined(row),
    agentId: row.agentId,
    workspace: rowToAgentWorkspace(workspace),
    ...timesOf(row),
  }
}

function notifyTasks(taskScheduleIds: string[]): void {
  if (taskScheduleIds.length > 0) agentTaskService.notifyReadModelChange(taskScheduleIds)
}

function announce(kind: 'membership' | 'projection', entityIds: string[]): void {
  notifyDataApiDataChange([
    { endpoint: '/agent-sessions', kind, entityIds },
    { endpoint: '/agent-sessions/:sessionId', entityIds },
  ])
}
