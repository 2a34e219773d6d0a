import { DataApiErrorFactory } from '@shared/data/api/errors'
import { type MessageData, type MessageStats, restoreDeferredOutputs } from '@shared/data/message'
import { eq, type SQL, sql } from 'drizzle-orm'
import { v7 } from 'uuid'

import { idList, isOneOf, prepareOnce } from '../db/dataSource'
import type { Tx } from '../db/DbService'
import { leaveIndexToUpkeepTx, nextRowid, textToSearch } from '../db/fullText'
import { messageTable } from '../db/schema'
import { replaceChatMessageFileRefsTx } from './messageFileRefs'
import {
  getMessageRow,
  getPathStatsTx,
  getRootMessageIdTx,
  messageQueries,
  type MessageRow,
} from './messageRows'
import { outlineOf } from './messageTree'

/** How messages are written and deleted, inside the transaction of whoever needs it. */

export type NewMessageRow = typeof messageTable.$inferInsert

/** The row as the triggers of the database leave it. */
export function insertMessageTx(tx: Tx, values: NewMessageRow): MessageRow {
  const data = withWholeOutputs(tx, values.data)
  const id = insertRow(tx, { ...values, data })
  replaceChatMessageFileRefsTx(tx, id, data)
  return getMessageRow(tx, id)
}

function insertRow(tx: Tx, values: NewMessageRow): string {
  const id = values.id ?? v7()
  const now = values.createdAt ?? Date.now()
  const json = (value: unknown) => (value ? JSON.stringify(value) : null)
  queries(tx).insert.run({
    id,
    topicId: values.topicId,
    parentId: values.parentId ?? null,
    role: values.role,
    data: json(values.data),
    status: values.status,
    siblingsGroupId: values.siblingsGroupId ?? 0,
    modelId: values.modelId ?? null,
    messageSnapshot: json(values.messageSnapshot),
    stats: json(values.stats),
    outline: json(outlineOf(values.data)),
    now,
  })
  return id
}

const queries = prepareOnce((db) => {
  const given = (name: string) => sql`${sql.placeholder(name)}`
  return {
    insert: db
      .insert(messageTable)
      .values({
        id: given('id'),
        topicId: given('topicId'),
        parentId: given('parentId'),
        role: given('role'),
        data: given('data'),
        status: given('status'),
        siblingsGroupId: given('siblingsGroupId'),
        modelId: given('modelId'),
        messageSnapshot: given('messageSnapshot'),
        stats: given('stats'),
        outline: given('outline'),
        createdAt: given('now'),
        updatedAt: given('now'),
      })
      .prepare(),
  }
})

export function writeMessageTx(tx: Tx, id: string, changes: Partial<NewMessageRow>): void {
  const { data } = changes
  const found = data && { outline: outlineOf(data), searchableText: textToSearch(messageTable, data.parts) }
  tx.update(messageTable)
    .set({ ...changes, ...found })
    .where(eq(messageTable.id, id))
    .run()
  if (changes.data) replaceChatMessageFileRefsTx(tx, id, changes.data)
}

/** Holds the tree of a topic together; it has no content and is never shown. */
export function createRootMessageTx(tx: Tx, topicId: string): void {
  tx.insert(messageTable)
    .values({ topicId, role: 'root', data: { parts: [] }, status: 'success' })
    .run()
}

/** Windows send placeholders for outputs that were too large to reach them; the stored output takes their place. */
export const withWholeOutputs = (tx: Tx, data: MessageData): MessageData =>
  restoreDeferredOutputs(data, (id) => messageQueries(tx).byId.get({ id })?.data.parts)

/** Copies the branch that ends at a message below the root of another topic; gives each copy's id by its source's. */
export function copyBranchTx(
  tx: Tx,
  nodeId: string,
  { from, to: topicId }: { from: string; to: string },
): Map<string, string> {
  const path = getPathStatsTx(tx, nodeId, from)
  if (path.length === 0)
    throw DataApiErrorFactory.invalidOperation('copy message path', 'Source path is empty')
  const copyIdOf = new Map(path.map(({ id }) => [id, v7()]))
  const rootId = getRootMessageIdTx(tx, topicId)
  const copies = path.map(({ id, parentId, stats }) => ({
    sourceId: id,
    id: copyIdOf.get(id),
    parentId: copyIdOf.get(parentId ?? '') ?? rootId,
    stats: stats && timesOfAnswer(stats),
  }))
  // One statement and no work on the index: the window waits for a conversation of thousands of messages.
  tx.run(sql`
    insert into message (id, topic_id, parent_id, role, status, model_id, fts_rowid, created_at, updated_at,
      outline, searchable_text, message_snapshot, stats, data)
    select copy.value ->> 'id', ${topicId}, copy.value ->> 'parentId', role,
      -- Nobody is going to finish the copy of an answer that is still being written.
      iif(status = 'pending', 'error', status),
      model_id, ${sql.raw(nextRowid('message'))} + copy.key, ${Date.now()}, ${Date.now()},
      outline, searchable_text, message_snapshot, nullif(copy.value -> 'stats', 'null'), data
    from json_each(${JSON.stringify(copies)}) as copy cross join message on message.id = copy.value ->> 'sourceId'`)
  tx.run(sql`
    insert into message_fts_waiting (fts_rowid)
    select fts_rowid from message where topic_id = ${topicId} and role <> 'root'`)
  return copyIdOf
}

/** Tokens and costs stay with the original, so that they are not counted twice. */
function timesOfAnswer(stats: MessageStats): MessageStats | null {
  const { timeFirstTokenMs, timeCompletionMs, timeThinkingMs, runtimeTiming } = stats
  const times = Object.entries({ timeFirstTokenMs, timeCompletionMs, timeThinkingMs, runtimeTiming })
  const known = times.filter(([, value]) => value !== undefined)
  return known.length > 0 ? Object.fromEntries(known) : null
}

// ---- deleting -----------------------------------------------------------------------------------------

/**
 * Hangs the children of messages that are about to go below their common parent. Reply groups stay apart:
 * each gets an id that is new there.
 */
export function reparentChildrenTx(tx: Tx, targets: readonly MessageRow[]): string[] {
  const { children: childrenOf } = messageQueries(tx)
  const parentId = targets[0]!.parentId!
  const children = childrenOf.all({ parentIds: idList(targets.map((target) => target.id)) })
  if (children.length === 0) return []
  const taken = [...childrenOf.all({ parentIds: idList([parentId]) }), ...children]
  let lastGroupId = Math.max(0, ...taken.map((message) => message.siblingsGroupId))
  const newGroupIds = new Map<string, number>()
  for (const child of children) {
    const group = `${child.parentId}:${child.siblingsGroupId}`
    if (child.siblingsGroupId && !newGroupIds.has(group)) newGroupIds.set(group, (lastGroupId += 1))
    tx.update(messageTable)
      .set({ parentId, siblingsGroupId: newGroupIds.get(group) ?? 0 })
      .where(eq(messageTable.id, child.id))
      .run()
  }
  return children.map((child) => child.id)
}

/** `ids` holds everything that lies below its messages too. */
export function deleteMessagesTx(tx: Tx, ids: readonly string[]): void {
  deleteWhereTx(tx, isOneOf(messageTable.id, ids))
}

/** Roots included: for topics that go. */
export function purgeByTopicIdsTx(tx: Tx, topicIds: readonly string[]): void {
  deleteWhereTx(tx, isOneOf(messageTable.topicId, topicIds))
}

function deleteWhereTx(tx: Tx, isDeleted: SQL): void {
  leaveIndexToUpkeepTx(tx, messageTable, isDeleted)
  // SQLite gives up a cascade after 1,000 levels, and a conversation is one long chain: take it apart first.
  tx.update(messageTable).set({ parentId: null }).where(isDeleted).run()
  tx.delete(messageTable).where(isDeleted).run()
}
