import type { AgentWorkspace } from '@shared/data/agent'
import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { Anchor, Move } from '@shared/data/api/order'
import { eq } from 'drizzle-orm'
import path from 'node:path'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { notifyDataApiDataChange } from '../api/dataChange'
import { defaultHandlersFor, withSqliteErrors } from '../db/constraints'
import { applicationDatabase, type DataSource } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { moveRows } from '../db/moveRows'
import { insertWithOrderKey } from '../db/orderKeys'
import { timesOf } from '../db/rows'
import { agentWorkspaceTable } from '../db/schema'
import { registerDataService } from '../registry'

const logger = loggerService.withContext('DataApi:AgentWorkspaceService')

export type AgentWorkspaceRow = typeof agentWorkspaceTable.$inferSelect

interface Options {
  /** Those that belong to one session each; everybody else must not come across them. */
  includeSystem?: boolean
}

/** The folders in which agents work, as they are recorded. The folders themselves are the runtime's matter. */
export class AgentWorkspaceService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  list({ includeSystem = false }: Options = {}): AgentWorkspace[] {
    return this.database
      .getDb()
      .select()
      .from(agentWorkspaceTable)
      .where(includeSystem ? undefined : isUserWorkspace)
      .orderBy(agentWorkspaceTable.orderKey, agentWorkspaceTable.id)
      .all()
      .map(rowToAgentWorkspace)
  }

  getById(id: string, options?: Options): AgentWorkspace {
    return rowToAgentWorkspace(this.getRowByIdTx(this.database.getDb(), id, options))
  }

  getRowByIdTx(tx: DbOrTx, id: string, { includeSystem = false }: Options = {}): AgentWorkspaceRow {
    const row = tx.select().from(agentWorkspaceTable).where(eq(agentWorkspaceTable.id, id)).get()
    if (row && (includeSystem || row.type === 'user')) return row
    throw DataApiErrorFactory.notFound('Workspace', id)
  }

  // ---- writing ----------------------------------------------------------------------------------------

  /** The user's workspace of that folder; one that is there keeps its name. */
  findOrCreateByPath(rawPath: string, { name }: { name?: string } = {}): AgentWorkspace {
    const folder = normalizeWorkspacePath(rawPath)
    const { row, isNew } = this.database.withWriteTx((tx) => {
      const existing = tx.select().from(agentWorkspaceTable).where(eq(agentWorkspaceTable.path, folder)).get()
      if (existing?.type === 'user') return { row: existing, isNew: false }
      // Where a session has its own workspace, the insert is refused.
      const conflict = `Workspace path '${folder}' already exists`
      return { row: insertTx(tx, { path: folder, type: 'user', name }, conflict), isNew: true }
    })
    if (isNew) {
      logger.info('Created workspace', { id: row.id })
      announce('membership', [row.id])
    }
    return rowToAgentWorkspace(row)
  }

  createSystemWorkspaceForSessionTx(
    tx: Tx,
    { sessionId, createdAt }: { sessionId: string; createdAt: number },
  ): AgentWorkspaceRow {
    const root = application.getPath('feature.agents.system_workspaces')
    const folder = normalizeWorkspacePath(buildSystemWorkspacePath(root, sessionId, createdAt))
    return insertTx(
      tx,
      { path: folder, type: 'system' },
      `System workspace already exists for session ${sessionId}`,
    )
  }

  /** The folder keeps its own name. */
  update(id: string, { name }: { name: string }): AgentWorkspace {
    const row = this.database.withWriteTx((tx) => {
      const workspace = this.getRowByIdTx(tx, id)
      return tx
        .update(agentWorkspaceTable)
        .set({ name: nameWorkspace(workspace.path, name) })
        .where(eq(agentWorkspaceTable.id, id))
        .returning()
        .get()
    })
    announce('projection', [id])
    notifyDataApiDataChange([{ endpoint: '/agent-sessions' }, { endpoint: '/agent-sessions/:sessionId' }])
    return rowToAgentWorkspace(row)
  }

  reorder(id: string, anchor: Anchor): void {
    this.reorderBatch([{ id, anchor }])
  }

  reorderBatch(moves: Move[]): void {
    if (moves.length === 0) return
    this.database.withWriteTx((tx) => moveRows(tx, 'Workspace', agentWorkspaceTable, moves, isUserWorkspace))
    announce(
      'projection',
      moves.map((move) => move.id),
    )
  }

  /** Its sessions must be gone: only the service of the sessions calls this. */
  deleteByIdTx(tx: Tx, id: string): void {
    const { changes } = tx.delete(agentWorkspaceTable).where(eq(agentWorkspaceTable.id, id)).run()
    if (changes === 0) throw DataApiErrorFactory.notFound('Workspace', id)
  }

  afterDeletion(id: string): void {
    announce('membership', [id])
  }
}

export const agentWorkspaceService = new AgentWorkspaceService()
registerDataService('AgentWorkspaceService', agentWorkspaceService)

// ---- paths ----------------------------------------------------------------------------------------------

/** Workspaces are told apart by their paths, letter by letter. */
function normalizeWorkspacePath(rawPath: string): string {
  const given = rawPath.trim()
  if (!given) throw invalidPath('Workspace path is required')
  if (!path.isAbsolute(given)) throw invalidPath('Workspace path must be absolute')
  const normalized = path.normalize(given)
  const isRoot = normalized === path.parse(normalized).root
  return normalized.endsWith(path.sep) && !isRoot ? normalized.slice(0, -1) : normalized
}

const invalidPath = (message: string) => DataApiErrorFactory.validation({ path: [message] })

/** Below a folder for the day on which the session was created. */
function buildSystemWorkspacePath(root: string, sessionId: string, createdAt: number): string {
  if (!sessionId || sessionId === '.' || sessionId === '..' || /[\\/]/.test(sessionId)) {
    throw new Error(`Invalid agent session id for system workspace: ${sessionId}`)
  }
  return path.join(root, new Date(createdAt).toISOString().slice(0, 10), sessionId)
}

const nameWorkspace = (folder: string, name = ''): string => name.trim() || path.basename(folder) || folder

// ---- rows -----------------------------------------------------------------------------------------------

const isUserWorkspace = eq(agentWorkspaceTable.type, 'user')

export const rowToAgentWorkspace = (row: AgentWorkspaceRow): AgentWorkspace => ({
  ...row,
  ...(row.type === 'system' && { path: findSystemWorkspace(row.path) }),
  ...timesOf(row),
})

/** They lie in the data folder, which may have been elsewhere when the row was written, even on another computer. */
function findSystemWorkspace(recorded: string): string {
  const [day = '', sessionId = ''] = recorded.split(/[\\/]/).slice(-2)
  return path.join(application.getPath('feature.agents.system_workspaces'), day, sessionId)
}

/** At the first place. */
function insertTx(
  tx: Tx,
  { path: folder, type, name }: { path: string; type: AgentWorkspaceRow['type']; name?: string },
  conflict: string,
): AgentWorkspaceRow {
  return withSqliteErrors(
    () =>
      insertWithOrderKey(
        tx,
        agentWorkspaceTable,
        { path: folder, type, name: nameWorkspace(folder, name) },
        { position: 'first' },
      ),
    {
      ...defaultHandlersFor('Workspace', folder),
      unique: () => DataApiErrorFactory.conflict(conflict, 'Workspace'),
    },
  )
}

function announce(kind: 'membership' | 'projection', entityIds: string[]): void {
  notifyDataApiDataChange([{ endpoint: '/agent-workspaces', kind, entityIds }])
}
