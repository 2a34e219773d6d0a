import { CONTAINER_CHILD_FAILURE_ERROR, KNOWLEDGE_ITEM_IN_FLIGHT_STATUSES } from '@shared/data/knowledge'
import { and, eq, exists, inArray, type SQL, sql } from 'drizzle-orm'

import { isOneOf, prepareOnce } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { knowledgeItemTable as items } from '../db/schema'

/** The items of a base form a tree: directories hold others, and follow them in their status. */

export type KnowledgeItemRow = typeof items.$inferSelect

/**
 * The ids of the given items and of all that lies below them. SQLite would go through the whole base to find the
 * first ones, and again for every single item: the plus keeps it from the index, the cross join in its order.
 */
export const subtreeIds = (baseId: string, rootIds: readonly string[]): SQL => sql`(
  with recursive subtree(id) as (
    select ${items.id} from ${items} where ${isOneOf(items.id, rootIds)} and +${items.baseId} = ${baseId}
    union
    select ${items.id} from subtree cross join ${items}
    on ${items.groupId} = subtree.id and ${items.baseId} = ${baseId}
  ) select id from subtree)`

export const findItemRow = (db: DbOrTx, id: string): KnowledgeItemRow | undefined =>
  queries(db).byId.get({ id })

/**
 * Brings the directories among the given items in line with what they hold, and then those above them. One whose
 * items are still being created is left alone.
 */
export function reconcileContainersTx(tx: Tx, baseId: string, startIds: Iterable<string | null>): void {
  // A set also visits what is added to it on the way.
  const waiting = new Set(startIds)
  for (const id of waiting) {
    const directory = id ? findItemRow(tx, id) : undefined
    if (directory?.baseId !== baseId || directory.type !== 'directory') continue
    if (directory.status === 'deleting') continue
    const isChanged = directory.status !== 'preparing' && followChildrenTx(tx, directory)
    // The one above may have had its turn already, before this one changed.
    if (isChanged) waiting.delete(directory.groupId)
    waiting.add(directory.groupId)
  }
}

function followChildrenTx(tx: Tx, { id, status, error }: KnowledgeItemRow): boolean {
  const { hasActive, hasFailed } = queries(tx).children.get({ id })!
  const derived = hasActive
    ? ({ status: 'processing', error: null } as const)
    : hasFailed
      ? ({ status: 'failed', error: CONTAINER_CHILD_FAILURE_ERROR } as const)
      : ({ status: 'completed', error: null } as const)
  if (derived.status === status && derived.error === error) return false
  tx.update(items).set(derived).where(eq(items.id, id)).run()
  return true
}

const queries = prepareOnce((db) => {
  const id = sql.placeholder('id')
  const hasChild = (isMeant: SQL) => {
    const child = db.select({ id: items.id }).from(items)
    return exists(child.where(and(eq(items.groupId, id), isMeant))).mapWith(Boolean)
  }
  return {
    byId: db.select().from(items).where(eq(items.id, id)).prepare(),
    children: db
      .select({
        hasActive: hasChild(inArray(items.status, KNOWLEDGE_ITEM_IN_FLIGHT_STATUSES)),
        hasFailed: hasChild(eq(items.status, 'failed')),
      })
      .from(items)
      .where(eq(items.id, id))
      .prepare(),
  }
})
