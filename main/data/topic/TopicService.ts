import type { CursorPage } from '@shared/data/api/define'
import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { Anchor, Move } from '@shared/data/api/order'
import type { EntitySearchHit } from '@shared/data/entity'
import type { CreateTopic, DuplicateTopic, Topic, UpdateTopic } from '@shared/data/topic'
import { and, desc, eq, gte, isNull, sql } from 'drizzle-orm'
import { randomBytes } from 'node:crypto'

import { Emitter } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import { notifyDataApiDataChange } from '../api/dataChange'
import { assertActiveAssistantTx } from '../assistant/assistantRows'
import { withSqliteErrors } from '../db/constraints'
import {
  applicationDatabase,
  containsText,
  type DataSource,
  idList,
  isOneOf,
  prepareOnce,
} from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { moveRows } from '../db/moveRows'
import { insertWithOrderKey } from '../db/orderKeys'
import { changesOf, timesOf, timestampToISO } from '../db/rows'
import { appStateTable, assistantTable, pinTable, topicTable } from '../db/schema'
import { copyChatMessageFileRefsBySourceIdMapTx } from '../message/messageFileRefs'
import { getMessagePlace } from '../message/messageRows'
import { copyBranchTx, createRootMessageTx, purgeByTopicIdsTx } from '../message/messageWrites'
import { decodePinnedListCursor, readPinnedList } from '../pin/pinnedList'
import { pinService } from '../pin/PinService'
import { registerDataService } from '../registry'
import { tagService } from '../tag/TagService'

const logger = loggerService.withContext('DataApi:TopicService')

const DEFAULT_LIMIT = 50
const MAX_LIMIT = 200

type TopicSearchHit = EntitySearchHit<'topic', { topicId: string; assistantId?: string }>

/** Conversations: their names, their order, the assistant they belong to and the message they stand at. */
export class TopicService {
  private readonly deleted = new Emitter<string[]>()
  /** With the ids, once they are gone: whoever works for a topic gives up. */
  readonly onDidDelete = this.deleted.event

  constructor(private readonly database: DataSource = applicationDatabase) {}

  // ---- reading ----------------------------------------------------------------------------------------

  getById(id: string): Topic {
    return this.getByIdTx(this.database.getDb(), id)
  }

  getByIdTx(tx: DbOrTx, id: string): Topic {
    return rowToTopic(getRow(tx, id))
  }

  getLatest(): Topic | null {
    const row = queries(this.database.getDb()).latest.get()
    return row ? rowToTopic(row) : null
  }

  /** Pinned topics first, then the others in their own order. */
  listByCursor({ limit = DEFAULT_LIMIT, cursor, q = '' }: ListTopics = {}): CursorPage<Topic> {
    const { pinned, others } = queries(this.database.getDb())
    const page = readPinnedList(Math.min(limit, MAX_LIMIT), decodePinnedListCursor(cursor, 'topic'), {
      readPinned: (after, count) =>
        pinned.all({ ...after, q, count }).map((row) => ({ ...row.topic, pinOrderKey: row.pinOrderKey })),
      readOthers: (after, count) => others.all({ ...after, q, count }),
    })
    return { ...page, items: page.items.map(rowToTopic) }
  }

  search({ q, limit, updatedAtFrom = 0 }: { q: string; limit: number; updatedAtFrom?: number }) {
    const rows = queries(this.database.getDb()).search.all({
      q,
      updatedAtFrom,
      count: Math.min(limit, MAX_LIMIT),
    })
    return rows.map(({ topic, assistantName }): TopicSearchHit => {
      const { id, name: title, assistantId } = topic
      return {
        type: 'topic',
        id,
        title,
        ...(assistantName !== null && { subtitle: assistantName }),
        updatedAt: timestampToISO(topic.updatedAt),
        target: { topicId: id, ...(assistantId !== null && { assistantId }) },
      }
    })
  }

  // ---- writing ----------------------------------------------------------------------------------------

  create(input: CreateTopic): Topic {
    const topic = this.database.withWriteTx((tx) => this.createTx(tx, input))
    logger.info('Created empty topic', { id: topic.id })
    announce('membership', [topic.id])
    return topic
  }

  /** At the head of the list, with the root of its messages. */
  createTx(tx: Tx, { name = '', isNameManuallyEdited, assistantId = null }: NewTopic): Topic {
    const row = withSqliteErrors(
      () =>
        insertWithOrderKey(
          tx,
          topicTable,
          { name, isNameManuallyEdited, assistantId },
          { position: 'first', scope: isLive },
        ),
      { foreignKey: () => DataApiErrorFactory.notFound('Assistant', String(assistantId)) },
    )
    createRootMessageTx(tx, row.id)
    return rowToTopic(row)
  }

  /** Copies the branch that ends at a message; its siblings, pins and tags stay behind. */
  duplicate(sourceId: string, { nodeId, name }: DuplicateTopic): Topic {
    const row = this.database.withWriteTx((tx) => {
      const source = getRow(tx, sourceId)
      const { id: topicId } = this.createTx(tx, {
        name: name ?? source.name,
        isNameManuallyEdited: name !== undefined || source.isNameManuallyEdited,
        assistantId: source.assistantId,
      })
      const copyIdOf = copyBranchTx(tx, nodeId, { from: sourceId, to: topicId })
      copyChatMessageFileRefsBySourceIdMapTx(tx, copyIdOf)
      this.setActiveNodeTx(tx, topicId, copyIdOf.get(nodeId)!, { assumeValid: true })
      return getRow(tx, topicId)
    })
    const { id: topicId, activeNodeId } = row
    logger.info('Duplicated topic path into new topic', { sourceId, nodeId, topicId, activeNodeId })
    announce('membership', [topicId])
    return rowToTopic(row)
  }

  /** A new name counts as chosen by a person unless the input says otherwise. */
  update(id: string, input: UpdateTopic): Topic {
    const { row, isChanged } = this.database.withWriteTx((tx) => {
      const current = getRow(tx, id)
      const { name, assistantId } = input
      const isNameManuallyEdited = input.isNameManuallyEdited ?? (name === undefined ? undefined : true)
      if (assistantId) assertActiveAssistantTx(tx, assistantId)
      const changes = changesOf(current, { name, isNameManuallyEdited, assistantId })
      if (!changes) return { row: current, isChanged: false }
      tx.update(topicTable).set(changes).where(eq(topicTable.id, id)).run()
      return { row: getRow(tx, id), isChanged: true }
    })
    if (isChanged) {
      logger.info('Updated topic', { id, changes: Object.keys(input) })
      announce('projection', [id])
    }
    return rowToTopic(row)
  }

  /** Made once; a topic keeps its trace for life. */
  ensureTraceId(id: string): string {
    const made = randomBytes(16).toString('hex')
    const traceId = this.database.withWriteTx((tx) => {
      const known = getRow(tx, id).traceId
      if (known) return known
      tx.update(topicTable).set({ traceId: made }).where(eq(topicTable.id, id)).run()
      return made
    })
    if (traceId === made) announce('projection', [id])
    return traceId
  }

  /** Moving a topic may also hand it to another assistant. */
  reorder(id: string, anchor: Anchor, assistantId?: string | null): void {
    this.database.withWriteTx((tx) => this.reorderTx(tx, id, anchor, assistantId))
    announce('projection', [id])
  }

  reorderTx(tx: Tx, id: string, anchor: Anchor, assistantId?: string | null): void {
    moveRows(tx, 'Topic', topicTable, [{ id, anchor }], isLive)
    if (assistantId === undefined) return
    if (assistantId) assertActiveAssistantTx(tx, assistantId)
    tx.update(topicTable).set({ assistantId }).where(eq(topicTable.id, id)).run()
  }

  reorderBatch(moves: Move[]): void {
    this.database.withWriteTx((tx) => moveRows(tx, 'Topic', topicTable, moves, isLive))
    announce(
      'projection',
      moves.map((move) => move.id),
    )
  }

  // ---- the message a topic stands at ------------------------------------------------------------------

  setActiveNode(topicId: string, messageId: string): void {
    this.database.withWriteTx((tx) => this.setActiveNodeTx(tx, topicId, messageId))
    this.announceChange(topicId)
    // Other windows may show the branch that was left.
    notifyDataApiDataChange([{ endpoint: '/topics/:topicId/messages', params: { topicId } }])
  }

  /** For those that have written to a topic in a transaction of their own. */
  announceChange(topicId: string): void {
    announce('projection', [topicId])
  }

  /** `assumeValid`: the caller has just read or written that message of that topic. */
  setActiveNodeTx(tx: Tx, topicId: string, messageId: string, { assumeValid = false } = {}): void {
    if (!assumeValid) {
      getRow(tx, topicId)
      if (getMessagePlace(tx, messageId, topicId).role === 'root') {
        throw DataApiErrorFactory.invalidOperation(
          'set active node to the virtual root',
          'the virtual root cannot be the active node',
        )
      }
    }
    writeActiveNode(tx, topicId, messageId)
  }

  clearActiveNodeTx(tx: Tx, topicId: string): void {
    writeActiveNode(tx, topicId, null)
  }

  // ---- deleting ---------------------------------------------------------------------------------------

  delete(id: string): void {
    this.afterDeletion(
      this.database.withWriteTx((tx) => this.deleteManyByIdsTx(tx, [id], { requireAll: true })),
    )
  }

  deleteByIds(ids: string[]): { deletedIds: string[] } {
    const deletedIds = this.database.withWriteTx((tx) => this.deleteManyByIdsTx(tx, ids))
    this.afterDeletion(deletedIds)
    return { deletedIds }
  }

  deleteByAssistantId(assistantId: string): { deletedIds: string[]; deletedCount: number } {
    const deletedIds = this.database.withWriteTx((tx) => this.deleteByAssistantIdTx(tx, assistantId))
    logger.info('Deleted assistant topics', { assistantId, count: deletedIds.length })
    this.afterDeletion(deletedIds)
    return { deletedIds, deletedCount: deletedIds.length }
  }

  /** With their messages, tags and pins. Call `afterDeletion` with the result once it is committed. */
  deleteManyByIdsTx(tx: Tx, ids: readonly string[], { requireAll = false } = {}): string[] {
    const wanted = [...new Set(ids)]
    const live = new Set(
      queries(tx)
        .liveOf.all({ ids: idList(wanted) })
        .map((row) => row.id),
    )
    const missing = wanted.find((id) => !live.has(id))
    if (requireAll && missing !== undefined) throw DataApiErrorFactory.notFound('Topic', missing)
    const deletedIds = wanted.filter((id) => live.has(id))
    if (deletedIds.length === 0) return []
    purgeByTopicIdsTx(tx, deletedIds)
    tagService.purgeForEntitiesTx(tx, 'topic', deletedIds)
    pinService.purgeForEntitiesTx(tx, 'topic', deletedIds)
    tx.delete(topicTable).where(isOneOf(topicTable.id, deletedIds)).run()
    return deletedIds
  }

  /** All that a list shows: a view may be holding a temporary one. */
  deleteByAssistantIdTx(tx: Tx, assistantId: string, { validateAssistant = true } = {}): string[] {
    if (validateAssistant) assertActiveAssistantTx(tx, assistantId)
    const rows = queries(tx).ofAssistant.all({ assistantId })
    return this.deleteManyByIdsTx(
      tx,
      rows.map((row) => row.id),
    )
  }

  afterDeletion(ids: string[]): void {
    if (ids.length === 0) return
    this.deleted.fire(ids)
    announce('membership', ids)
  }
}

export const topicService = new TopicService()
registerDataService('TopicService', topicService)

interface ListTopics {
  limit?: number
  cursor?: string
  q?: string
}

type NewTopic = CreateTopic & { isNameManuallyEdited?: boolean }
type TopicRow = typeof topicTable.$inferSelect

const isLive = isNull(topicTable.deletedAt)

/** The key under which the application remembers which topics are held by a view and not in any list. */
export const TEMPORARY_TOPICS_KEY = 'temporary_topic_ids'

/** Not deleted, and not one that only a view holds. */
export const isListed = and(
  isLive,
  sql`${topicTable.id} not in (
    select held.value from ${appStateTable}, json_each(${appStateTable.value}, '$.ids') as held
    where ${appStateTable.key} = ${TEMPORARY_TOPICS_KEY})`,
)

const queries = prepareOnce((db) => {
  const { placeholder } = sql
  const topics = () => db.select().from(topicTable).$dynamic()
  const ids = () => db.select({ id: topicTable.id }).from(topicTable).$dynamic()
  const matches = containsText(db, topicTable.name, placeholder('q'))
  const isTopicPin = eq(pinTable.entityType, 'topic')
  const after = sql`(${placeholder('orderKey')}, ${placeholder('id')})`
  const count = placeholder('count')
  return {
    byId: topics()
      .where(and(isLive, eq(topicTable.id, placeholder('id'))))
      .prepare(),
    latest: topics().where(isListed).orderBy(desc(topicTable.updatedAt), topicTable.id).limit(1).prepare(),
    pinned: db
      .select({ topic: topicTable, pinOrderKey: pinTable.orderKey })
      .from(pinTable)
      .innerJoin(topicTable, eq(topicTable.id, pinTable.entityId))
      .where(and(isTopicPin, isListed, matches, sql`(${pinTable.orderKey}, ${topicTable.id}) > ${after}`))
      .orderBy(pinTable.orderKey, topicTable.id)
      .limit(count)
      .prepare(),
    others: topics()
      .where(
        and(
          isListed,
          sql`(${topicTable.orderKey}, ${topicTable.id}) > ${after}`,
          sql`${topicTable.id} not in ${db.select({ id: pinTable.entityId }).from(pinTable).where(isTopicPin)}`,
          matches,
        ),
      )
      .orderBy(topicTable.orderKey, topicTable.id)
      .limit(count)
      .prepare(),
    search: db
      .select({ topic: topicTable, assistantName: assistantTable.name })
      .from(topicTable)
      .leftJoin(
        assistantTable,
        and(eq(assistantTable.id, topicTable.assistantId), isNull(assistantTable.deletedAt)),
      )
      .where(and(isListed, gte(topicTable.updatedAt, placeholder('updatedAtFrom')), matches))
      .orderBy(desc(topicTable.updatedAt), topicTable.id)
      .limit(count)
      .prepare(),
    liveOf: ids()
      .where(and(isLive, isOneOf(topicTable.id, placeholder('ids'))))
      .prepare(),
    ofAssistant: ids()
      .where(and(isListed, eq(topicTable.assistantId, placeholder('assistantId'))))
      .prepare(),
  }
})

function getRow(db: DbOrTx, id: string): TopicRow {
  const row = queries(db).byId.get({ id })
  if (!row) throw DataApiErrorFactory.notFound('Topic', id)
  return row
}

function writeActiveNode(tx: Tx, topicId: string, activeNodeId: string | null): void {
  const { changes } = tx
    .update(topicTable)
    .set({ activeNodeId })
    .where(and(isLive, eq(topicTable.id, topicId)))
    .run()
  if (changes !== 1) throw DataApiErrorFactory.notFound('Topic', topicId)
}

function rowToTopic(row: TopicRow): Topic {
  const { id, name, isNameManuallyEdited, assistantId, activeNodeId, traceId, orderKey } = row
  return {
    id,
    name,
    isNameManuallyEdited,
    assistantId,
    activeNodeId,
    traceId,
    orderKey,
    ...timesOf(row),
  }
}

function announce(kind: 'membership' | 'projection', entityIds: string[]): void {
  notifyDataApiDataChange([
    { endpoint: '/topics', kind, entityIds },
    { endpoint: '/topics/latest', kind },
    { endpoint: '/topics/:topicId', entityIds },
  ])
}
