import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { Anchor, Move } from '@shared/data/api/order'
import type { CreateMcpServer, McpServerRecord, UpdateMcpServer } from '@shared/data/mcp'
import { asc, desc, eq, max, or } from 'drizzle-orm'

import { loggerService } from '../../core/logger'
import { agentService } from '../agent/AgentService'
import { notifyDataApiDataChange } from '../api/dataChange'
import { applicationDatabase, type DataSource } from '../db/dataSource'
import type { DbOrTx } from '../db/DbService'
import { assertAnchorNotSelf } from '../db/orderKeys'
import { nullsToUndefined, timesOf } from '../db/rows'
import { mcpServerTable } from '../db/schema'
import { keepStoredValues } from '../db/secretValues'
import { registerDataService } from '../registry'

const logger = loggerService.withContext('DataApi:McpServerService')

/**
 * The user's MCP servers, with their secrets. Starting and stopping them is up to whoever changes a record;
 * assistants and agents lose a server that is deleted.
 */
export class McpServerService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  list({ isActive }: { isActive?: boolean } = {}): { items: McpServerRecord[] } {
    const rows = selectInOrder(this.database.getDb())
    return {
      items: rows.filter((row) => isActive === undefined || row.isActive === isActive).map(rowToRecord),
    }
  }

  getById(id: string): McpServerRecord {
    return rowToRecord(getRow(this.database.getDb(), id))
  }

  /** An id wins over a name. */
  findByIdOrName(idOrName: string): McpServerRecord | undefined {
    const { id, name, sortOrder } = mcpServerTable
    const row = this.database
      .getDb()
      .select()
      .from(mcpServerTable)
      .where(or(eq(id, idOrName), eq(name, idOrName)))
      .orderBy(desc(eq(id, idOrName)), asc(sortOrder))
      .get()
    return row && rowToRecord(row)
  }

  create(input: CreateMcpServer): McpServerRecord {
    return this.createMany([input])[0]!
  }

  /** At the end of the list; all or none. */
  createMany(inputs: readonly CreateMcpServer[]): McpServerRecord[] {
    if (inputs.length === 0) return []
    const rows = this.database.withWriteTx((tx) => {
      const last = tx
        .select({ place: max(mcpServerTable.sortOrder) })
        .from(mcpServerTable)
        .get()
      const start = (last?.place ?? -1) + 1
      const values = inputs.map((input, index) => ({ ...input, sortOrder: start + index }))
      return tx.insert(mcpServerTable).values(values).returning().all()
    })
    const ids = rows.map((row) => row.id)
    logger.info('Created MCP servers', { ids })
    announce('membership', ids)
    return rows.map(rowToRecord)
  }

  /**
   * A field that is present without a value is cleared. A secret that comes back as a page was shown it, masked,
   * stays as it is stored.
   */
  update(id: string, patch: UpdateMcpServer): McpServerRecord {
    const { name, isActive, ...clearable } = patch
    const row = this.database.withWriteTx((tx) => {
      const stored = getRow(tx, id)
      const { env, headers } = patch
      const values = {
        ...clearable,
        ...(env && { env: keepStoredValues(env, stored.env) }),
        ...(headers && { headers: keepStoredValues(headers, stored.headers) }),
      }
      const cleared = Object.entries(values).map(([field, value]) => [field, value ?? null])
      return tx
        .update(mcpServerTable)
        .set({ ...Object.fromEntries(cleared), name, isActive, updatedAt: Date.now() })
        .where(eq(mcpServerTable.id, id))
        .returning()
        .get()
    })
    logger.info('Updated MCP server', { id, changes: Object.keys(patch) })
    announce('projection', [id])
    return rowToRecord(row)
  }

  delete(id: string): void {
    const agentIds = this.database.withWriteTx((tx) => {
      const users = agentService.removeMcpFromAllAgentsTx(tx, id)
      const { changes } = tx.delete(mcpServerTable).where(eq(mcpServerTable.id, id)).run()
      if (changes === 0) throw DataApiErrorFactory.notFound('McpServer', id)
      return users
    })
    logger.info('Deleted MCP server', { id })
    announce('membership', [id])
    notifyDataApiDataChange([{ endpoint: '/assistants' }, { endpoint: '/assistants/:id' }])
    agentService.emitAgentUpdatedForIds(agentIds, 'mcps')
  }

  reorder(id: string, anchor: Anchor): void {
    this.reorderBatch([{ id, anchor }])
  }

  /** `sortOrder` is the place in the whole list, so every row behind a moved one may change. */
  reorderBatch(moves: readonly Move[]): void {
    if (moves.length === 0) return
    this.database.withWriteTx((tx) => {
      const rows = selectInOrder(tx)
      const placeOf = new Map(rows.map((row) => [row.id, row.sortOrder]))
      const ids = moves.reduce(
        move,
        rows.map((row) => row.id),
      )
      for (const [sortOrder, id] of ids.entries()) {
        if (placeOf.get(id) === sortOrder) continue
        tx.update(mcpServerTable).set({ sortOrder }).where(eq(mcpServerTable.id, id)).run()
      }
    })
    announce(
      'projection',
      moves.map(({ id }) => id),
    )
  }
}

export const mcpServerService = new McpServerService()
registerDataService('McpServerService', mcpServerService)

type McpServerRow = typeof mcpServerTable.$inferSelect

const selectInOrder = (db: DbOrTx): McpServerRow[] =>
  db
    .select()
    .from(mcpServerTable)
    .orderBy(mcpServerTable.sortOrder, mcpServerTable.createdAt, mcpServerTable.id)
    .all()

function getRow(db: DbOrTx, id: string): McpServerRow {
  const row = db.select().from(mcpServerTable).where(eq(mcpServerTable.id, id)).get()
  if (!row) throw DataApiErrorFactory.notFound('McpServer', id)
  return row
}

function move(ids: string[], { id, anchor }: Move): string[] {
  assertAnchorNotSelf(id, anchor)
  const others = ids.filter((other) => other !== id)
  if (others.length === ids.length) throw DataApiErrorFactory.notFound('McpServer', id)
  return others.toSpliced(findPlace(others, anchor), 0, id)
}

function findPlace(ids: string[], anchor: Anchor): number {
  if ('position' in anchor) return anchor.position === 'first' ? 0 : ids.length
  const neighbour = 'before' in anchor ? anchor.before : anchor.after
  const place = ids.indexOf(neighbour)
  if (place === -1) throw DataApiErrorFactory.notFound('McpServer', neighbour)
  return 'before' in anchor ? place : place + 1
}

function rowToRecord(row: McpServerRow): McpServerRecord {
  return { ...nullsToUndefined(row), ...timesOf(row) }
}

function announce(kind: 'membership' | 'projection', entityIds: string[]): void {
  notifyDataApiDataChange([
    { endpoint: '/mcp-servers', kind, entityIds },
    { endpoint: '/mcp-servers/:id', entityIds },
  ])
}
