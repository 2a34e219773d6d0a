import { DataApiErrorFactory } from '@shared/data/api/errors'
import { isBlankUserTurn, type Message } from '@shared/data/message'
import { and, asc, desc, eq, isNull, ne, type SQL, sql } from 'drizzle-orm'

import { idList, isOneOf, prepareOnce } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { timesOf } from '../db/rows'
import { messageTable } from '../db/schema'
import { withKeptFiles } from '../file/keptFileAddresses'

/** How messages are read, by whoever has a database or a transaction in hand. */

export type MessageRow = typeof messageTable.$inferSelect

export function getMessageRow(db: DbOrTx, id: string): MessageRow {
  const row = messageQueries(db).byId.get({ id })
  if (!row) throw DataApiErrorFactory.notFound('Message', id)
  return row
}

/**
 * Where a message stands and how it went, without what was said: that may be megabytes. Given a topic, it must be one
 * of its messages.
 */
export function getMessagePlace(db: DbOrTx, id: string, topicId?: string) {
  const place = messageQueries(db).place.get({ id })
  if (!place || (topicId !== undefined && place.topicId !== topicId)) {
    throw DataApiErrorFactory.notFound('Message', id)
  }
  return place
}

export function getRootMessageIdTx(db: DbOrTx, topicId: string): string {
  const root = messageQueries(db).root.get({ topicId })
  if (root) return root.id
  throw DataApiErrorFactory.invalidOperation('resolve root message', `Topic ${topicId} has no virtual root`)
}

/** The path from a message up, itself first, the root last; at most `count` messages. */
export function readPathUp(
  db: DbOrTx,
  id: string,
  { topicId = null, count = -1 }: { topicId?: string | null; count?: number } = {},
): MessageRow[] {
  return followUp(id, messageQueries(db).path.all({ id, topicId, count }))
}

function followUp<Row extends { id: string; parentId: string | null }>(id: string, found: Row[]): Row[] {
  const rowOf = new Map(found.map((row) => [row.id, row]))
  const path: Row[] = []
  for (let row = rowOf.get(id); row; row = rowOf.get(row.parentId ?? '')) path.push(row)
  return path
}

/** From the first message of the conversation down to `id`, without the root. */
export function getPathRowsToNodeTx(
  db: DbOrTx,
  id: string,
  options: { topicId?: string } = {},
): MessageRow[] {
  const path = readPathUp(db, id, options)
  if (path.length === 0) throw DataApiErrorFactory.notFound('Message', id)
  return path.filter((row) => row.parentId !== null).reverse()
}

/** The ids of the same path, the message itself first. */
export function readPathIds(db: DbOrTx, id: string): string[] {
  const path = followUp(id, messageQueries(db).parentsInTopicOf.all({ id }))
  if (path.length === 0) throw DataApiErrorFactory.notFound('Message', id)
  return path.filter((row) => row.parentId !== null).map((row) => row.id)
}

/** Without those that are deleted. */
export function readRowsInOrder(db: DbOrTx, ids: readonly string[]): MessageRow[] {
  const rowOf = new Map(
    messageQueries(db)
      .byIds.all({ ids: idList(ids) })
      .map((row) => [row.id, row]),
  )
  return ids.flatMap((id) => rowOf.get(id) ?? [])
}

/** The same path without what was said, which would be most of it. */
export function getPathStatsTx(tx: Tx, id: string, topicId: string) {
  const path = followUp(id, messageQueries(tx).pathStats.all({ id, topicId, count: -1 }))
  if (path.length === 0) throw DataApiErrorFactory.notFound('Message', id)
  return path.filter((row) => row.parentId !== null).reverse()
}

export function getDescendantIdsTx(db: DbOrTx, id: string): string[] {
  const branch = messageQueries(db).branch.all({ id })
  return branch.map((row) => row.id).filter((other) => other !== id)
}

/** The other members of each message's reply group, oldest first; messages outside any group are left out. */
export function readSiblings(db: DbOrTx, rows: readonly MessageRow[]): Map<string, MessageRow[]> {
  const grouped = rows.filter((row) => row.siblingsGroupId !== 0)
  if (grouped.length === 0) return new Map()
  const parentIds = idList(grouped.map((row) => row.parentId!))
  const groupOf = (row: MessageRow) => `${row.parentId}:${row.siblingsGroupId}`
  const members = Map.groupBy(messageQueries(db).groupMembers.all({ parentIds }), groupOf)
  return new Map(
    grouped.map((row) => [row.id, members.get(groupOf(row))!.filter((member) => member.id !== row.id)]),
  )
}

/** An empty user message with nothing below it, such as a reserved branch. */
export function isAwaitingInputLeafTx(db: DbOrTx, { id, role, status, data }: MessageRow): boolean {
  if (!isBlankUserTurn({ role, status, parts: data.parts })) return false
  return messageQueries(db).children.all({ parentIds: idList([id]) }).length === 0
}

export function rowToMessage(row: MessageRow): Message {
  return {
    id: row.id,
    topicId: row.topicId,
    parentId: row.parentId,
    role: row.role,
    data: withKeptFiles(row.data),
    searchableText: row.searchableText,
    status: row.status,
    siblingsGroupId: row.siblingsGroupId,
    modelId: row.modelId,
    messageSnapshot: row.messageSnapshot,
    stats: row.stats,
    compactionSummary: row.compactionSummary,
    ...timesOf(row),
  }
}

// ---- queries ------------------------------------------------------------------------------------------

const { placeholder } = sql

const isOnPath = sql`${messageTable.id} in (
  with recursive above(id, parent_id) as (
    select id, parent_id from message
      where id = ${placeholder('id')} and deleted_at is null
        and topic_id = coalesce(${placeholder('topicId')}, topic_id)
    union all
    select m.id, m.parent_id from above join message m on m.id = above.parent_id
      where m.deleted_at is null and m.topic_id = coalesce(${placeholder('topicId')}, m.topic_id)
    limit ${placeholder('count')}
  ) select id from above)`

/** The message itself, too. */
const isInBranch = sql`${messageTable.id} in (
  with recursive branch(id) as (
    select id from message where id = ${placeholder('id')} and deleted_at is null
    union all
    select m.id from branch join message m on m.parent_id = branch.id where m.deleted_at is null
  ) select id from branch)`

const isLeaf = sql`not exists (
  select 1 from message child where child.parent_id = ${messageTable.id} and child.deleted_at is null)`

export const messageQueries = prepareOnce((db) => {
  const live = (...conditions: (SQL | undefined)[]) => and(isNull(messageTable.deletedAt), ...conditions)
  const rows = (...conditions: (SQL | undefined)[]) =>
    db
      .select()
      .from(messageTable)
      .where(live(...conditions))
      .$dynamic()
  const ids = (...conditions: (SQL | undefined)[]) =>
    db
      .select({ id: messageTable.id })
      .from(messageTable)
      .where(live(...conditions))
      .$dynamic()
  const hasId = eq(messageTable.id, placeholder('id'))
  const isOfTopic = eq(messageTable.topicId, placeholder('topicId'))
  const isChild = isOneOf(messageTable.parentId, placeholder('parentIds'))
  const oldestFirst = [asc(messageTable.createdAt), asc(messageTable.id)]
  const newestFirst = [desc(messageTable.createdAt), desc(messageTable.id)]
  return {
    byId: rows(hasId).prepare(),
    place: db
      .select({
        id: messageTable.id,
        topicId: messageTable.topicId,
        parentId: messageTable.parentId,
        role: messageTable.role,
        siblingsGroupId: messageTable.siblingsGroupId,
        updatedAt: messageTable.updatedAt,
        stats: messageTable.stats,
      })
      .from(messageTable)
      .where(live(hasId))
      .prepare(),
    content: db.select({ data: messageTable.data }).from(messageTable).where(live(hasId)).prepare(),
    root: ids(isOfTopic, eq(messageTable.role, 'root')).prepare(),
    byIds: rows(isOneOf(messageTable.id, placeholder('ids'))).prepare(),
    path: rows(isOnPath).prepare(),
    /** The index has all of it; to look up one message after the other takes many times as long. */
    parentsInTopicOf: db
      .select({ id: messageTable.id, parentId: messageTable.parentId })
      .from(messageTable)
      .where(
        live(sql`${messageTable.topicId} = (select topic_id from message where id = ${placeholder('id')})`),
      )
      .prepare(),
    pathStats: db
      .select({ id: messageTable.id, parentId: messageTable.parentId, stats: messageTable.stats })
      .from(messageTable)
      .where(isOnPath)
      .prepare(),
    branch: ids(isInBranch).prepare(),
    children: db
      .select({
        id: messageTable.id,
        parentId: messageTable.parentId,
        siblingsGroupId: messageTable.siblingsGroupId,
        role: messageTable.role,
      })
      .from(messageTable)
      .where(live(isChild))
      .orderBy(...oldestFirst)
      .prepare(),
    groupMembers: rows(isChild, ne(messageTable.siblingsGroupId, 0))
      .orderBy(...oldestFirst)
      .prepare(),
    /** The newest end of the branches that go through a message. */
    newestLeaf: ids(isInBranch, isLeaf)
      // Without the "+" the whole table would be searched from its newest message on.
      .orderBy(sql`+${messageTable.createdAt} desc`, desc(messageTable.id))
      .limit(1)
      .prepare(),
    newestLeafOfTopic: ids(isOfTopic, ne(messageTable.role, 'root'), isLeaf)
      .orderBy(...newestFirst)
      .limit(1)
      .prepare(),
    /** No other columns: the index has these. */
    treeOfTopic: db
      .select({
        id: messageTable.id,
        parentId: messageTable.parentId,
        siblingsGroupId: messageTable.siblingsGroupId,
        role: messageTable.role,
        status: messageTable.status,
        modelId: messageTable.modelId,
        createdAt: messageTable.createdAt,
        outline: messageTable.outline,
      })
      .from(messageTable)
      .where(
        live(
          isOfTopic,
          ne(messageTable.role, 'root'),
          sql`(${messageTable.createdAt}, ${messageTable.id}) > (${placeholder('createdAt')}, ${placeholder('id')})`,
        ),
      )
      .orderBy(...oldestFirst)
      .limit(placeholder('count'))
      .prepare(),
    ofTopic: ids(isOfTopic, ne(messageTable.role, 'root')).prepare(),
    pendingAnswers: ids(eq(messageTable.status, 'pending'), eq(messageTable.role, 'assistant')).prepare(),
  }
})
