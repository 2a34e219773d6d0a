import type { Anchor, Move } from '@shared/data/api/order'
import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { EntityRef, EntityType } from '@shared/data/entity'
import type { Pin } from '@shared/data/pin'
import { and, eq, sql } from 'drizzle-orm'

import { loggerService } from '../../core/logger'
import { announceTogether } from '../api/changeNotices'
import { notifyDataApiDataChange } from '../api/dataChange'
import { applicationDatabase, type DataSource, isOneOf, prepareOnce } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { applyScopedMoves, insertWithOrderKey } from '../db/orderKeys'
import { timesOf } from '../db/rows'
import { pinTable } from '../db/schema'
import { registerDataService } from '../registry'

const logger = loggerService.withContext('DataApi:PinService')

/**
 * Marks entities of all types as pinned. No foreign key leads to them: a service that deletes entities purges
 * their pins in the same transaction.
 */
export class PinService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  listByEntityType(entityType: EntityType): Pin[] {
    return queries(this.database.getDb()).ofType.all({ entityType }).map(rowToPin)
  }

  getById(id: string): Pin {
    const row = queries(this.database.getDb()).byId.get({ id })
    if (!row) throw DataApiErrorFactory.notFound('Pin', id)
    return rowToPin(row)
  }

  /** Pinning twice is no error and doesn't move the pin. */
  pin({ entityType, entityId }: EntityRef): Pin {
    const { row, isNew } = this.database.withWriteTx((tx) => {
      const existing = queries(tx).ofEntity.get({ entityType, entityId })
      if (existing) return { row: existing, isNew: false }
      const scope = eq(pinTable.entityType, entityType)
      return { row: insertWithOrderKey(tx, pinTable, { entityType, entityId }, { scope }), isNew: true }
    })
    if (isNew) {
      logger.info('Created pin', { id: row.id, entityType, entityId })
      announce('membership', [row.id])
    }
    return rowToPin(row)
  }

  unpin(id: string): void {
    const { changes } = queries(this.database.getDb()).remove.run({ id })
    if (changes === 0) throw DataApiErrorFactory.notFound('Pin', id)
    logger.info('Deleted pin', { id })
    announce('membership', [id])
  }

  reorder(id: string, anchor: Anchor): void {
    this.reorderBatch([{ id, anchor }])
  }

  /** All pins of a batch mark entities of one type. */
  reorderBatch(moves: Move[]): void {
    this.database.withWriteTx((tx) =>
      applyScopedMoves(tx, pinTable, moves, { pkColumn: pinTable.id, scopeColumn: pinTable.entityType }),
    )
    announce(
      'projection',
      moves.map((move) => move.id),
    )
  }

  purgeForEntityTx(tx: Tx, entityType: EntityType, entityId: string): void {
    this.purgeForEntitiesTx(tx, entityType, [entityId])
  }

  purgeForEntitiesTx(tx: Tx, entityType: EntityType, entityIds: readonly string[]): void {
    if (entityIds.length === 0) return
    const purged = tx
      .delete(pinTable)
      .where(and(eq(pinTable.entityType, entityType), isOneOf(pinTable.entityId, entityIds)))
      .returning({ id: pinTable.id })
      .all()
    logger.debug('Purged pins for entities', { entityType, count: entityIds.length })
    announceTogether(
      ['/pins'],
      purged.map((pin) => pin.id),
    )
  }
}

export const pinService = new PinService()
registerDataService('PinService', pinService)

const queries = prepareOnce((db: DbOrTx) => {
  const pins = () => db.select().from(pinTable).$dynamic()
  const hasId = eq(pinTable.id, sql.placeholder('id'))
  const isOfType = eq(pinTable.entityType, sql.placeholder('entityType'))
  return {
    byId: pins().where(hasId).prepare(),
    ofType: pins().where(isOfType).orderBy(pinTable.orderKey, pinTable.id).prepare(),
    ofEntity: pins()
      .where(and(isOfType, eq(pinTable.entityId, sql.placeholder('entityId'))))
      .prepare(),
    remove: db.delete(pinTable).where(hasId).prepare(),
  }
})

function rowToPin(row: typeof pinTable.$inferSelect): Pin {
  const { id, entityType, entityId, orderKey } = row
  return { id, entityType, entityId, orderKey, ...timesOf(row) }
}

function announce(kind: 'membership' | 'projection', entityIds: string[]): void {
  notifyDataApiDataChange([{ endpoint: '/pins', kind, entityIds }])
}
