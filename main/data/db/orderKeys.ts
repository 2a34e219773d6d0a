import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { Anchor, Move } from '@shared/data/api/order'
import {
  and,
  asc,
  desc,
  eq,
  getTableName,
  gt,
  inArray,
  lt,
  ne,
  type InferSelectModel,
  type SQL,
} from 'drizzle-orm'
import type { SQLiteColumn, SQLiteInsertValue, SQLiteTable } from 'drizzle-orm/sqlite-core'
import { generateKeyBetween, generateNKeysBetween } from 'fractional-indexing'

import { loggerService } from '../../core/logger'
import type { DbOrTx } from './connection'

/**
 * Lists that the user arranges keep their order in texts (`order_key`). A new or moved row gets a text that
 * sorts between its neighbours, so no other row is touched. All functions work inside the caller's
 * transaction; `scope` narrows a table to one list, such as the pins of one entity type.
 */

const logger = loggerService.withContext('OrderKeys')

type OrderedTable = SQLiteTable & { orderKey: SQLiteColumn }
type Values<Table extends OrderedTable> = Omit<SQLiteInsertValue<Table>, 'orderKey'>
type Position = 'first' | 'last'

// ---- new rows -----------------------------------------------------------------------------------------

export function insertWithOrderKey<Table extends OrderedTable>(
  tx: DbOrTx,
  table: Table,
  values: Values<Table>,
  options: { pkColumn?: SQLiteColumn; position?: Position; scope?: SQL } = {},
): InferSelectModel<Table> {
  return insertManyWithOrderKey(tx, table, [values], options)[0]!
}

/** The rows keep the order of `rows`, also at the first place. */
export function insertManyWithOrderKey<Table extends OrderedTable>(
  tx: DbOrTx,
  table: Table,
  rows: Values<Table>[],
  { position = 'last', scope }: { position?: Position; scope?: SQL } = {},
): InferSelectModel<Table>[] {
  if (!rows.length) return []
  const boundary = boundaryKey(tx, table, position, scope)
  const keys =
    position === 'last'
      ? generateOrderKeySequenceBetween(boundary, undefined, rows.length)
      : generateOrderKeySequenceBetween(undefined, boundary, rows.length)
  const values = rows.map((row, i) => ({ ...row, orderKey: keys[i] })) as SQLiteInsertValue<Table>[]
  return tx.insert(table).values(values).returning().all() as InferSelectModel<Table>[]
}

// ---- moves --------------------------------------------------------------------------------------------

type MoveOptions = { pkColumn: SQLiteColumn; scope?: SQL }

/** Applies the moves one after another; a later one may name a row that an earlier one placed. */
export function applyMoves(
  tx: DbOrTx,
  table: OrderedTable,
  moves: readonly Move[],
  { pkColumn, scope }: MoveOptions,
): void {
  for (const { id, anchor } of lastMoveOfEach(moves)) {
    assertAnchorNotSelf(id, anchor)
    const current = keyOf(tx, table, id, { pkColumn, scope })
    const orderKey = computeNewOrderKey(tx, table, anchor, { pkColumn, scope, excludePkValue: id })
    if (orderKey === current) continue
    tx.update(table)
      .set({ orderKey } as object)
      .where(and(eq(pkColumn, id), scope))
      .run()
  }
}

/** For lists that share a table: all rows of the batch must belong to one of them. */
export function applyScopedMoves(
  tx: DbOrTx,
  table: OrderedTable,
  moves: readonly Move[],
  { pkColumn, scopeColumn }: { pkColumn: SQLiteColumn; scopeColumn: SQLiteColumn },
): void {
  if (!moves.length) return
  const ids = moves.map((move) => move.id)
  const rows = tx.select({ id: pkColumn, scope: scopeColumn }).from(table).where(inArray(pkColumn, ids)).all()
  if (!rows.length) throw DataApiErrorFactory.notFound(getTableName(table), ids[0]!)
  const scopes = [...new Set(rows.map((row) => row.scope))]
  if (scopes.length > 1) {
    const message = `applyScopedMoves: batch spans multiple scopes (${scopes.join(', ')})`
    throw DataApiErrorFactory.validation({ _root: [message] }, message)
  }
  applyMoves(tx, table, moves, { pkColumn, scope: eq(scopeColumn, scopes[0]) })
}

/** The key that places a row at `anchor`. The row itself, `excludePkValue`, is no neighbour of its own. */
export function computeNewOrderKey(
  tx: DbOrTx,
  table: OrderedTable,
  anchor: Anchor,
  { pkColumn, scope, excludePkValue }: MoveOptions & { excludePkValue?: string },
): string {
  const others = excludePkValue === undefined ? scope : and(scope, ne(pkColumn, excludePkValue))
  if ('position' in anchor) {
    const boundary = boundaryKey(tx, table, anchor.position, others)
    return anchor.position === 'first'
      ? generateOrderKeyBetween(undefined, boundary)
      : generateOrderKeyBetween(boundary, undefined)
  }
  if ('before' in anchor) {
    const upper = keyOf(tx, table, anchor.before, { pkColumn, scope })
    return generateOrderKeyBetween(selectAdjacentKey(tx, table, 'predecessor', upper, others), upper)
  }
  const lower = keyOf(tx, table, anchor.after, { pkColumn, scope })
  return generateOrderKeyBetween(lower, selectAdjacentKey(tx, table, 'successor', lower, others))
}

export function assertAnchorNotSelf(id: string, anchor: Anchor): void {
  for (const [word, other] of Object.entries(anchor)) {
    if (word === 'position' || other !== id) continue
    throw DataApiErrorFactory.validation(
      { anchor: [`anchor "${word}" id must not equal the move id`] },
      `applyMoves: anchor "${word}" id "${id}" cannot equal the move's own id`,
    )
  }
}

function lastMoveOfEach(moves: readonly Move[]): Move[] {
  const last = new Map(moves.map((move, i) => [move.id, i]))
  const kept = moves.filter((move, i) => last.get(move.id) === i)
  const droppedCount = moves.length - kept.length
  if (droppedCount) {
    logger.warn('applyMoves: dropped duplicate move entries, keeping last occurrence', {
      droppedCount,
      totalInput: moves.length,
    })
  }
  return kept
}

// ---- keys in the table --------------------------------------------------------------------------------

export function selectAdjacentKey(
  tx: DbOrTx,
  table: OrderedTable,
  side: 'predecessor' | 'successor',
  anchorKey: string,
  scope?: SQL,
): string | undefined {
  return side === 'predecessor'
    ? firstKey(tx, table, desc(table.orderKey), and(scope, lt(table.orderKey, anchorKey)))
    : firstKey(tx, table, asc(table.orderKey), and(scope, gt(table.orderKey, anchorKey)))
}

const boundaryKey = (tx: DbOrTx, table: OrderedTable, position: Position, scope?: SQL) =>
  firstKey(tx, table, (position === 'first' ? asc : desc)(table.orderKey), scope)

function firstKey(tx: DbOrTx, table: OrderedTable, order: SQL, where?: SQL): string | undefined {
  return tx.select({ key: table.orderKey }).from(table).where(where).orderBy(order).limit(1).get()?.key as
    | string
    | undefined
}

function keyOf(tx: DbOrTx, table: OrderedTable, id: string, { pkColumn, scope }: MoveOptions): string {
  const row = tx
    .select({ key: table.orderKey })
    .from(table)
    .where(and(eq(pkColumn, id), scope))
    .get()
  if (!row) throw DataApiErrorFactory.notFound(getTableName(table), id)
  return row.key as string
}

// ---- keys by themselves -------------------------------------------------------------------------------

/** Strictly between the two; without a bound that side is open. Repeating it makes longer keys, never none. */
export const generateOrderKeyBetween = (lower?: string | null, upper?: string | null): string =>
  generateKeyBetween(lower, upper)

export const generateOrderKeySequenceBetween = (
  lower: string | null | undefined,
  upper: string | null | undefined,
  count: number,
): string[] => generateNKeysBetween(lower, upper, count)
