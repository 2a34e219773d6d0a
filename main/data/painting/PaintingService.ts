import type { CursorPage } from '@shared/data/api/define'
import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { Anchor, Move } from '@shared/data/api/order'
import type { CreatePainting, Painting, UpdatePainting } from '@shared/data/painting'
import { and, count, eq } from 'drizzle-orm'

import { loggerService } from '../../core/logger'
import { notifyDataApiDataChange } from '../api/dataChange'
import { defaultHandlersFor, withSqliteErrors } from '../db/constraints'
import { applicationDatabase, type DataSource } from '../db/dataSource'
import type { DbOrTx } from '../db/DbService'
import { cutPage, encodeCursor, keysetOrdering, parseCursor } from '../db/keysetCursor'
import { moveRows } from '../db/moveRows'
import { insertWithOrderKey } from '../db/orderKeys'
import { timesOf } from '../db/rows'
import { paintingTable } from '../db/schema'
import { registerDataService } from '../registry'
import { loadFilesForPaintings, replacePaintingFilesTx } from './paintingFileRefs'

const logger = loggerService.withContext('DataApi:PaintingService')

interface ListPaintings {
  providerId?: string
  modelId?: string
  /** Absent: all at once. */
  limit?: number
  cursor?: string
}

/** What the user had models paint: the request, and which files went in and came out. */
export class PaintingService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  /** `total` counts all that match, on whatever page. */
  list({ providerId, modelId, limit, cursor }: ListPaintings = {}): CursorPage<Painting> & {
    total: number
  } {
    const db = this.database.getDb()
    const isWanted = and(
      providerId === undefined ? undefined : eq(paintingTable.providerId, providerId),
      modelId === undefined ? undefined : eq(paintingTable.modelId, modelId),
    )
    const after = parseCursor(cursor, String)
    const rows = db
      .select()
      .from(paintingTable)
      .where(and(isWanted, after ? ordering.where(after) : undefined))
      .orderBy(...ordering.orderBy)
      .limit(limit === undefined ? -1 : limit + 1)
      .all()
    const { page, last } = cutPage(rows, limit)
    return {
      items: toPaintings(db, page),
      total: db.select({ total: count() }).from(paintingTable).where(isWanted).get()!.total,
      ...(last && { nextCursor: encodeCursor(last.orderKey, last.id) }),
    }
  }

  getById(id: string): Painting {
    return readPainting(this.database.getDb(), id)
  }

  /** At the head of the list. */
  create({ files, ...columns }: CreatePainting): Painting {
    const painting = withSqliteErrors(
      () =>
        this.database.withWriteTx((tx) => {
          const { id } = insertWithOrderKey(tx, paintingTable, columns, { position: 'first' })
          replacePaintingFilesTx(tx, id, files)
          return readPainting(tx, id)
        }),
      defaultHandlersFor('Painting', columns.id ?? ''),
    )
    logger.info('Created painting', { id: painting.id })
    announce('membership', [painting.id])
    return painting
  }

  /** `files` replaces both lists. */
  update(id: string, { files, ...columns }: UpdatePainting): Painting {
    const painting = this.database.withWriteTx((tx) => {
      readPainting(tx, id)
      tx.update(paintingTable)
        .set({ ...columns, updatedAt: Date.now() })
        .where(eq(paintingTable.id, id))
        .run()
      if (files) replacePaintingFilesTx(tx, id, files)
      return readPainting(tx, id)
    })
    announce('projection', [id])
    return painting
  }

  delete(id: string): void {
    const { changes } = this.database.getDb().delete(paintingTable).where(eq(paintingTable.id, id)).run()
    if (changes === 0) throw DataApiErrorFactory.notFound('Painting', id)
    logger.info('Deleted painting', { id })
    announce('membership', [id])
  }

  reorder(id: string, anchor: Anchor): void {
    this.reorderBatch([{ id, anchor }])
  }

  reorderBatch(moves: Move[]): void {
    if (moves.length === 0) return
    this.database.withWriteTx((tx) => moveRows(tx, 'Painting', paintingTable, moves))
    announce(
      'projection',
      moves.map((move) => move.id),
    )
  }
}

export const paintingService = new PaintingService()
registerDataService('PaintingService', paintingService)

const ordering = keysetOrdering<string>(paintingTable.orderKey, paintingTable.id, {
  major: 'asc',
  tie: 'asc',
})

function readPainting(db: DbOrTx, id: string): Painting {
  const row = db.select().from(paintingTable).where(eq(paintingTable.id, id)).get()
  if (!row) throw DataApiErrorFactory.notFound('Painting', id)
  return toPaintings(db, [row])[0]!
}

function toPaintings(db: DbOrTx, rows: (typeof paintingTable.$inferSelect)[]): Painting[] {
  const filesOf = loadFilesForPaintings(
    db,
    rows.map((row) => row.id),
  )
  return rows.map((row) => {
    const { id, providerId, modelId, prompt, orderKey } = row
    const files = filesOf.get(id) ?? { output: [], input: [] }
    return { id, providerId, modelId, prompt, files, orderKey, ...timesOf(row) }
  })
}

function announce(kind: 'membership' | 'projection', entityIds: string[]): void {
  notifyDataApiDataChange([
    { endpoint: '/paintings', kind, entityIds },
    { endpoint: '/paintings/:id', entityIds },
  ])
}
