import { DataApiErrorFactory, isDataApiNotFoundError } from '@shared/data/api/errors'
import type { Move } from '@shared/data/api/order'
import { getTableName, type SQL } from 'drizzle-orm'

import type { Tx } from './DbService'
import { applyMoves } from './orderKeys'

type MovableTable = Parameters<typeof applyMoves>[1] & { id: Parameters<typeof applyMoves>[3]['pkColumn'] }

/** Moves rows within their list; a row or anchor that isn't in it is missing under the resource's own name. */
export function moveRows(tx: Tx, resource: string, table: MovableTable, moves: Move[], scope?: SQL): void {
  try {
    applyMoves(tx, table, moves, { pkColumn: table.id, scope })
  } catch (error) {
    if (isDataApiNotFoundError(error) && error.details?.['resource'] === getTableName(table)) {
      throw DataApiErrorFactory.notFound(resource, String(error.details['id']))
    }
    throw error
  }
}
