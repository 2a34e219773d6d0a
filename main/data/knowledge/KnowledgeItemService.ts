import type { CursorPage } from '@shared/data/api/define'
import { DataApiErrorFactory } from '@shared/data/api/errors'
import { hideSecrets } from '@shared/utils/hideSecrets'
import {
  INDEXABLE_KNOWLEDGE_ITEM_TYPES,
  KNOWLEDGE_ITEM_IN_FLIGHT_STATUSES,
  type KnowledgeItem,
  type KnowledgeItemStatus,
  type KnowledgeItemType,
  type KnowledgeSource,
} from '@shared/data/knowledge'
import { and, count, desc, eq, inArray, isNull, ne, not, or, sql } from 'drizzle-orm'
import { alias } from 'drizzle-orm/sqlite-core'

import { loggerService } from '../../core/logger'
import { announceTogether } from '../api/changeNotices'
import { withSqliteErrors } from '../db/constraints'
import { applicationDatabase, type DataSource, isOneOf } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { cutPage } from '../db/keysetCursor'
import { timesOf } from '../db/rows'
import { knowledgeItemTable as items, type StoredKnowledgeItemData } from '../db/schema'
import { registerDataService } from '../registry'
import { knowledgeBaseService } from './KnowledgeBaseService'
import { decodeKnowledgeItemListCursor, encodeKnowledgeItemListCursor } from './knowledgeItemCursor'
import { findItemRow, type KnowledgeItemRow, reconcileContainersTx, subtreeIds } from './knowledgeItemTree'

const logger = loggerService.withContext('DataApi:KnowledgeItemService')

/**
 * The sources in the knowledge bases. Whoever works on one moves it through its statuses here, and the directories
 * above it follow. An item that is being deleted never comes back.
 */
export class KnowledgeItemService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  // ---- reading ----------------------------------------------------------------------------------------

  /** Directories first, then the newest. `total` counts all that match, on whatever page. */
  list(baseId: string, query: ListKnowledgeItems): CursorPage<KnowledgeItem> & { total: number } {
    const { limit, type, cursor } = query
    const db = this.database.getDb()
    knowledgeBaseService.getByIdTx(db, baseId)
    const isWanted = and(isListed(baseId, query), type && eq(items.type, type))
    const after = decodeKnowledgeItemListCursor(cursor)
    const isAfter =
      after &&
      sql`(${directoryRank}, -${items.createdAt}, ${items.id})
        > (${after.directoryRank}, ${-after.createdAt}, ${after.id})`
    const rows = db
      .select({ item: items, directoryRank })
      .from(items)
      .where(and(isWanted, isAfter))
      .orderBy(directoryRank, desc(items.createdAt), items.id)
      .limit(limit + 1)
      .all()
    const { page, last } = cutPage(rows, limit)
    return {
      items: page.map(({ item }) => rowToItem(item)),
      total: db.select({ total: count() }).from(items).where(isWanted).get()!.total,
      ...(last && {
        nextCursor: encodeKnowledgeItemListCursor({ ...last.item, directoryRank: last.directoryRank }),
      }),
    }
  }

  /** Oldest first. */
  getItemsByBaseId(baseId: string, query: InDirectory = {}): KnowledgeItem[] {
    const db = this.database.getDb()
    knowledgeBaseService.getByIdTx(db, baseId)
    const rows = db
      .select()
      .from(items)
      .where(isListed(baseId, query))
      .orderBy(items.createdAt, items.id)
      .all()
    return rows.map(rowToItem)
  }

  getRootItemsByBaseId(baseId: string): KnowledgeItem[] {
    return this.getItemsByBaseId(baseId, { groupId: null })
  }

  getById(id: string): KnowledgeItem {
    return rowToItem(getRow(this.database.getDb(), id))
  }

  /** Without those that lie below another one of them. */
  getOutermostSelectedItemIds(baseId: string, itemIds: readonly string[]): string[] {
    const db = this.database.getDb()
    const selected = [...new Set(itemIds)]
    const rows = selected.map((id) => getRow(db, id))
    const stranger = rows.find((row) => row.baseId !== baseId)
    if (stranger) throw new Error(`Knowledge item '${stranger.id}' does not belong to base '${baseId}'`)
    const children = db.select({ id: items.id }).from(items).where(isOneOf(items.groupId, selected)).all()
    const childIds = children.map((child) => child.id)
    const inner = db
      .select({ id: items.id })
      .from(items)
      .where(and(isOneOf(items.id, selected), sql`${items.id} in ${subtreeIds(baseId, childIds)}`))
      .all()
    return selected.filter((id) => !inner.some((item) => item.id === id))
  }

  /** All that lies below the given items, in no particular order. */
  getSubtreeItems(
    baseId: string,
    rootIds: readonly string[],
    { leafOnly = false, includeRoots = false } = {},
  ): KnowledgeItem[] {
    const rows = this.database
      .getDb()
      .select()
      .from(items)
      .where(
        and(
          sql`${items.id} in ${subtreeIds(baseId, rootIds)}`,
          includeRoots ? undefined : not(isOneOf(items.id, rootIds)),
          leafOnly ? inArray(items.type, INDEXABLE_KNOWLEDGE_ITEM_TYPES) : undefined,
        ),
      )
      .all()
    return rows.map(rowToItem)
  }

  /** Where the deletions begin that were not finished. */
  getDeletingRootGroups(): { baseId: string; rootItemIds: string[] }[] {
    const parent = alias(items, 'parent')
    const roots = this.database
      .getDb()
      .select({ baseId: items.baseId, id: items.id })
      .from(items)
      .leftJoin(parent, and(eq(parent.id, items.groupId), eq(parent.baseId, items.baseId)))
      .where(and(eq(items.status, 'deleting'), or(isNull(parent.id), ne(parent.status, 'deleting'))))
      .orderBy(items.baseId, items.id)
      .all()
    return [...Map.groupBy(roots, (root) => root.baseId)].map(([baseId, ofBase]) => ({
      baseId,
      rootItemIds: ofBase.map((root) => root.id),
    }))
  }

  // ---- adding and deleting ----------------------------------------------------------------------------

  /** Its work begins at once. Items with the same `createdAt` stay in the order in which they are created. */
  createActive(
    baseId: string,
    { groupId = null, type, data }: CreateKnowledgeItem,
    createdAt = Date.now(),
  ): KnowledgeItem {
    const status = type === 'directory' ? 'preparing' : 'processing'
    const row = withSqliteErrors(
      () =>
        this.database.withWriteTx((tx) => {
          this.validateGroupOwnerTx(tx, baseId, groupId)
          const created = tx
            .insert(items)
            .values({ baseId, groupId, type, data, status, createdAt })
            .returning()
            .get()
          reconcileContainersTx(tx, baseId, [created.id, groupId])
          return created
        }),
      {
        foreignKey: () => DataApiErrorFactory.notFound('KnowledgeBase', baseId),
        check: (name) =>
          invalid(
            '_root',
            `Knowledge item failed ${name ? `CHECK constraint '${name}'` : 'a CHECK constraint'}`,
          ),
      },
    )
    logger.info('Created active knowledge item', { baseId, id: row.id, type, status })
    announceInLists([row.id])
    return rowToItem(row)
  }

  validateGroupOwnerTx(tx: DbOrTx, baseId: string, groupId: string | null | undefined): void {
    if (groupId === null || groupId === undefined) return
    if (!groupId.trim()) {
      throw invalid('groupId', 'Knowledge item group owner id is required when groupId is provided')
    }
    const owner = findItemRow(tx, groupId)
    if (owner?.baseId !== baseId) {
      throw invalid('groupId', `Knowledge item group owner not found in base '${baseId}': ${groupId}`)
    }
    if (owner.type !== 'directory') {
      throw invalid('groupId', `Knowledge item group owner must be a directory: ${groupId}`)
    }
    if (owner.status === 'deleting') {
      throw invalid('groupId', `Knowledge item group owner is being deleted: ${groupId}`)
    }
  }

  deleteItemsByIds(baseId: string, itemIds: readonly string[]): void {
    const deleted = this.database.withWriteTx((tx) => {
      const rows = tx
        .delete(items)
        .where(and(eq(items.baseId, baseId), isOneOf(items.id, itemIds)))
        .returning({ id: items.id, groupId: items.groupId })
        .all()
      reconcileContainersTx(
        tx,
        baseId,
        rows.map((row) => row.groupId),
      )
      return rows.map((row) => row.id)
    })
    if (deleted.length === 0) return
    logger.info('Deleted knowledge items by ids', { baseId, count: deleted.length })
    announceInLists(deleted)
  }

  delete(id: string): void {
    this.database.withWriteTx((tx) => {
      const { baseId, groupId } = getRow(tx, id)
      tx.delete(items).where(eq(items.id, id)).run()
      reconcileContainersTx(tx, baseId, [groupId])
    })
    logger.info('Deleted knowledge item', { id })
    announceInLists([id])
  }

  // ---- statuses ---------------------------------------------------------------------------------------

  /** Answers the item as it then is: a directory follows what it holds unless it has failed itself. */
  updateStatus(id: string, status: KnowledgeItemStatus, { error }: StatusUpdate = {}): KnowledgeItem {
    const reason = reasonOf(status, error)
    const { before, after } = this.database.withWriteTx((tx) => {
      const before = getRow(tx, id)
      if (before.status === 'deleting' && status !== 'deleting') return { before }
      tx.update(items).set({ status, error: reason }).where(eq(items.id, id)).run()
      const hasFailedItself = before.type === 'directory' && status === 'failed'
      reconcileContainersTx(tx, before.baseId, hasFailedItself ? [before.groupId] : [id, before.groupId])
      return { before, after: getRow(tx, id) }
    })
    if (!after) {
      logger.warn('Skipped status update for deleting item', { id, attemptedStatus: status })
      return rowToItem(before)
    }
    logger.info('Updated knowledge item status', { id, status })
    // While an item is being worked on, the lists ask for news by themselves.
    const hasBegun = before.status === 'completed' || before.status === 'failed'
    if (hasBegun || status === 'deleting') announceInLists([id])
    else announce([id])
    return rowToItem(after)
  }

  /** Of the given items and all that lies below them; answers the ids of those that have changed. */
  setSubtreeStatus(
    baseId: string,
    rootIds: readonly string[],
    status: KnowledgeItemStatus,
    { error }: StatusUpdate = {},
  ): string[] {
    const reason = reasonOf(status, error)
    return this.database.withWriteTx((tx) => {
      const rows = setSubtreeStatusTx(tx, baseId, rootIds, status, reason)
      const ids = new Set<string | null>(rows.map((row) => row.id))
      const above = rows.map((row) => row.groupId).filter((groupId) => !ids.has(groupId))
      if (status === 'failed') reconcileContainersTx(tx, baseId, above)
      return rows.map((row) => row.id)
    })
  }

  setSubtreeStatusTx(
    tx: Tx,
    baseId: string,
    rootIds: readonly string[],
    status: Exclude<KnowledgeItemStatus, 'failed'>,
  ): string[] {
    return setSubtreeStatusTx(tx, baseId, rootIds, status, null).map((row) => row.id)
  }

  /** After a start: nobody works on them any more, but for those whose jobs still wait for their turn. */
  failInterruptedItems(error: string, waitingIds: readonly string[] = []): number {
    const reason = error.trim()
    if (!reason) throw invalid('error', 'Interrupted-item failure reason must be non-empty')
    const isInFlight = inArray(items.status, KNOWLEDGE_ITEM_IN_FLIGHT_STATUSES)
    const isWaiting = isOneOf(items.id, waitingIds)
    const changes = this.database.withWriteTx((tx) => {
      const failed = tx
        .update(items)
        .set({ status: 'failed', error: reason })
        .where(and(isInFlight, not(isWaiting)))
        .run()
      const { baseId, groupId } = items
      const above = tx.selectDistinct({ baseId, groupId }).from(items).where(and(isInFlight, isWaiting)).all()
      for (const directory of above) reconcileContainersTx(tx, directory.baseId, [directory.groupId])
      return failed.changes
    })
    if (changes > 0) logger.info('Marked interrupted knowledge items as failed', { count: changes })
    return changes
  }

  reconcileContainers(baseId: string, startIds: readonly string[]): void {
    this.database.withWriteTx((tx) => this.reconcileContainersTx(tx, baseId, startIds))
  }

  reconcileContainersTx(tx: Tx, baseId: string, startIds: readonly string[]): void {
    reconcileContainersTx(tx, baseId, startIds)
  }

  // ---- where the copies lie ---------------------------------------------------------------------------

  /** Undefined: the file itself is read again. */
  updateIndexedRelativePath(
    id: string,
    indexedRelativePath: string | undefined,
    processedBy?: string,
  ): KnowledgeItem {
    return this.patchItemData(id, ['file'], { indexedRelativePath, processedBy }, 'indexed relative path')
  }

  updateSnapshotRelativePath(id: string, type: 'url' | 'note', relativePath: string): KnowledgeItem {
    return this.patchItemData(id, [type], { relativePath }, `${type} snapshot relative path`)
  }

  updateNoteContent(id: string, content: string): KnowledgeItem {
    return this.patchItemData(id, ['note'], { content }, 'note content')
  }

  /** What a person has moved or renamed is read again from where it lies now, as is all in a folder. */
  followMovedSources(from: string, to: string): void {
    // Paths of Windows come with either slash.
    const place = `${from.replaceAll('\\', '/')}/`
    const source = sql`${items.data} ->> 'source'`
    const moved = this.database
      .getDb()
      .update(items)
      .set({
        data: sql`json_set(${items.data}, '$.source', ${to} || substr(${source}, length(${place})))`,
      })
      .where(sql`substr(replace(${source}, '\\', '/') || '/', 1, length(${place})) = ${place}`)
      .returning({ id: items.id })
      .all()
    if (moved.length > 0) announceInLists(moved.map(({ id }) => id))
  }

  updateDirectoryRelativePath(id: string, relativePath: string): KnowledgeItem {
    return this.patchItemData(id, ['directory'], { relativePath }, 'directory relative path')
  }

  patchItemData(
    id: string,
    allowedTypes: readonly KnowledgeItemType[],
    patch: Partial<StoredKnowledgeItemData>,
    label: string,
  ): KnowledgeItem {
    const row = this.database.withWriteTx((tx) => {
      const { type, data } = getRow(tx, id)
      if (!allowedTypes.includes(type)) {
        const types = allowedTypes.join(' or ')
        throw invalid('type', `Knowledge item ${id} must be of type ${types} to store its ${label}`)
      }
      tx.update(items)
        .set({ data: { ...data, ...patch } })
        .where(eq(items.id, id))
        .run()
      return getRow(tx, id)
    })
    logger.info(`Updated knowledge item ${label}`, { id })
    announce([id])
    return rowToItem(row)
  }
}

export const knowledgeItemService = new KnowledgeItemService()
registerDataService('KnowledgeItemService', knowledgeItemService)

interface InDirectory {
  /** Null: at the top; absent: everywhere. */
  groupId?: string | null
}

interface ListKnowledgeItems extends InDirectory {
  limit: number
  type?: KnowledgeItemType
  cursor?: string
}

export type CreateKnowledgeItem = KnowledgeSource & InDirectory

interface StatusUpdate {
  /** Why it failed; other statuses have no reason. */
  error?: string
}

const directoryRank = sql<0 | 1>`(${items.type} <> 'directory')`

const isListed = (baseId: string, { groupId }: InDirectory) =>
  and(
    eq(items.baseId, baseId),
    ne(items.status, 'deleting'),
    groupId === null ? isNull(items.groupId) : groupId === undefined ? undefined : eq(items.groupId, groupId),
  )

function getRow(db: DbOrTx, id: string): KnowledgeItemRow {
  const row = findItemRow(db, id)
  if (!row) throw DataApiErrorFactory.notFound('KnowledgeItem', id)
  return row
}

function reasonOf(status: KnowledgeItemStatus, error: string | undefined): string | null {
  if (status !== 'failed') return null
  const reason = error?.trim()
  if (!reason) throw invalid('error', 'Failed knowledge items must include a non-empty error')
  return hideSecrets(reason)
}

function setSubtreeStatusTx(
  tx: Tx,
  baseId: string,
  rootIds: readonly string[],
  status: KnowledgeItemStatus,
  error: string | null,
): Pick<KnowledgeItemRow, 'id' | 'groupId'>[] {
  const rows = tx
    .update(items)
    .set({ status, error })
    .where(
      and(
        sql`${items.id} in ${subtreeIds(baseId, rootIds)}`,
        status === 'deleting' ? undefined : ne(items.status, 'deleting'),
      ),
    )
    .returning({ id: items.id, groupId: items.groupId })
    .all()
  logger.info('Updated knowledge item subtree status', { baseId, rootIds, status, count: rows.length })
  announceInLists(rows.map((row) => row.id))
  return rows
}

const invalid = (field: string, message: string) => DataApiErrorFactory.validation({ [field]: [message] })

const rowToItem = (row: KnowledgeItemRow) => ({ ...row, ...timesOf(row) }) as KnowledgeItem

const announce = (ids: string[]): void => announceTogether(['/knowledge-items/:id'], ids)

const announceInLists = (ids: string[]): void =>
  announceTogether(['/knowledge-bases', '/knowledge-bases/:id/items', '/knowledge-items/:id'], ids)
