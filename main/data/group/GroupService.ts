import type { DataApiPath } from '@shared/data/api'
import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { Anchor, Move } from '@shared/data/api/order'
import type { EntityType } from '@shared/data/entity'
import type { CreateGroup, Group, UpdateGroup } from '@shared/data/group'
import { and, eq, sql } from 'drizzle-orm'

import { loggerService } from '../../core/logger'
import { notifyDataApiDataChange } from '../api/dataChange'
import { defaultHandlersFor, withSqliteErrors } from '../db/constraints'
import { applicationDatabase, type DataSource, prepareOnce } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { applyScopedMoves, insertWithOrderKey } from '../db/orderKeys'
import { timesOf } from '../db/rows'
import { groupTable } from '../db/schema'
import { registerDataService } from '../registry'

const logger = loggerService.withContext('DataApi:GroupService')

/** Groups hold entities of one type; the members name their group, and lose it when the group goes. */
export class GroupService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  listByEntityType(entityType: EntityType): Group[] {
    return queries(this.database.getDb()).ofType.all({ entityType }).map(rowToGroup)
  }

  getById(id: string): Group {
    const group = this.findByIdTx(this.database.getDb(), id)
    if (!group) throw DataApiErrorFactory.notFound('Group', id)
    return group
  }

  findByIdTx(tx: DbOrTx, id: string): Group | null {
    const row = queries(tx).byId.get({ id })
    return row ? rowToGroup(row) : null
  }

  findOrCreateByNameTx(tx: Tx, entityType: EntityType, name: string): Group {
    const row = queries(tx).ofName.get({ entityType, name }) ?? insert(tx, { entityType, name })
    return rowToGroup(row)
  }

  create(input: CreateGroup): Group {
    const row = withSqliteErrors(
      () => this.database.withWriteTx((tx) => insert(tx, input)),
      defaultHandlersFor('Group', input.name),
    )
    logger.info('Created group', { id: row.id, entityType: row.entityType })
    announce('membership', [row.id])
    return rowToGroup(row)
  }

  update(id: string, { name }: UpdateGroup): Group {
    if (name === undefined) return this.getById(id)
    const row = withSqliteErrors(
      () =>
        this.database.getDb().update(groupTable).set({ name }).where(eq(groupTable.id, id)).returning().get(),
      defaultHandlersFor('Group', name),
    )
    if (!row) throw DataApiErrorFactory.notFound('Group', id)
    logger.info('Updated group', { id, changes: ['name'] })
    announce('projection', [id])
    return rowToGroup(row)
  }

  delete(id: string): void {
    const group = queries(this.database.getDb()).remove.get({ id })
    if (!group) throw DataApiErrorFactory.notFound('Group', id)
    logger.info('Deleted group', { id })
    announce('membership', [id])
    const members = MEMBER_PATHS[group.entityType] ?? []
    notifyDataApiDataChange(members.map((endpoint) => ({ endpoint, kind: 'projection' })))
  }

  reorder(id: string, anchor: Anchor): void {
    this.reorderBatch([{ id, anchor }])
  }

  /** All groups of a batch hold entities of one type. */
  reorderBatch(moves: Move[]): void {
    this.database.withWriteTx((tx) =>
      applyScopedMoves(tx, groupTable, moves, {
        pkColumn: groupTable.id,
        scopeColumn: groupTable.entityType,
      }),
    )
    announce(
      'projection',
      moves.map((move) => move.id),
    )
  }
}

export const groupService = new GroupService()
registerDataService('GroupService', groupService)

/** Where members show their group. */
const MEMBER_PATHS: Partial<Record<EntityType, DataApiPath[]>> = {
  assistant: ['/assistants', '/assistants/:id'],
  knowledge: ['/knowledge-bases'],
}

const queries = prepareOnce((db) => {
  const groups = () => db.select().from(groupTable).$dynamic()
  const hasId = eq(groupTable.id, sql.placeholder('id'))
  const isOfType = eq(groupTable.entityType, sql.placeholder('entityType'))
  return {
    byId: groups().where(hasId).prepare(),
    ofType: groups().where(isOfType).orderBy(groupTable.orderKey, groupTable.id).prepare(),
    /** Names may repeat: the first in the list counts. */
    ofName: groups()
      .where(and(isOfType, eq(groupTable.name, sql.placeholder('name'))))
      .orderBy(groupTable.orderKey, groupTable.id)
      .limit(1)
      .prepare(),
    remove: db.delete(groupTable).where(hasId).returning().prepare(),
  }
})

function insert(tx: Tx, { entityType, name }: CreateGroup) {
  return insertWithOrderKey(
    tx,
    groupTable,
    { entityType, name },
    { scope: eq(groupTable.entityType, entityType) },
  )
}

function rowToGroup(row: typeof groupTable.$inferSelect): Group {
  const { id, entityType, name, orderKey } = row
  return { id, entityType, name, orderKey, ...timesOf(row) }
}

function announce(kind: 'membership' | 'projection', entityIds: string[]): void {
  notifyDataApiDataChange([{ endpoint: '/groups', kind, entityIds }])
}
