import {
  blobRefsOf,
  isPersistedToolOutput,
  isToolUIPart,
  type MessageData,
  type MessagePart,
  readZentriMeta,
} from '@shared/data/message'
import { eq, sql } from 'drizzle-orm'
import { v4 } from 'uuid'

import { loggerService } from '../../core/logger'
import { idList, isOneOf, prepareOnce } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { chatMessageFileRefTable, fileEntryTable } from '../db/schema'

const logger = loggerService.withContext('DataApi:MessageFileRefs')

/**
 * Which files a message uses: what is attached to it, and the tool outputs that were moved to files. The
 * references keep those files from being cleaned up, and are made anew whenever the message's data is written.
 */
interface ChatMessageFileRef {
  fileEntryId: string
  role: 'attachment' | 'tool_output'
}

interface NewFileRef extends ChatMessageFileRef {
  /** The message. */
  sourceId: string
}

function extractChatMessageFileRefs(data: MessageData): ChatMessageFileRef[] {
  const refs = new Map<string, ChatMessageFileRef>()
  for (const ref of data.parts.flatMap(refsOfPart)) {
    const key = `${ref.role}:${ref.fileEntryId}`
    if (ref.fileEntryId && !refs.has(key)) refs.set(key, ref)
  }
  return [...refs.values()]
}

function refsOfPart(part: MessagePart): ChatMessageFileRef[] {
  if (part.type === 'file') {
    return [{ fileEntryId: readZentriMeta(part)?.fileEntryId ?? '', role: 'attachment' }]
  }
  if (!isToolUIPart(part) || part.state !== 'output-available' || !isPersistedToolOutput(part.output)) {
    return []
  }
  const blobs = blobRefsOf(part.output.$persistedToolOutput)
  return blobs.map(({ fileEntryId }) => ({ fileEntryId, role: 'tool_output' }))
}

export function selectExistingFileEntryIdsTx(tx: DbOrTx, ids: readonly string[]): Set<string> {
  const rows = queries(tx).existingEntries.all({ ids: idList(ids) })
  return new Set(rows.map((row) => row.id))
}

export function replaceChatMessageFileRefsTx(tx: Tx, messageId: string, data: MessageData): void {
  queries(tx).removeOf.run({ messageId })
  insertRefs(tx, findFileRefsTx(tx, messageId, data))
}

/** A file that no longer exists is no reason to refuse the message: its reference is dropped. */
export function findFileRefsTx(tx: DbOrTx, messageId: string, data: MessageData): NewFileRef[] {
  const refs = extractChatMessageFileRefs(data)
  if (refs.length === 0) return []
  const existing = selectExistingFileEntryIdsTx(
    tx,
    refs.map((ref) => ref.fileEntryId),
  )
  const kept = refs.filter((ref) => existing.has(ref.fileEntryId))
  if (kept.length < refs.length) {
    const dropped = refs.length - kept.length
    logger.warn('Dropped chat message file refs without matching file_entry', {
      messageId,
      dropped,
      total: refs.length,
    })
  }
  return kept.map((ref) => ({ ...ref, sourceId: messageId }))
}

/** For copied messages: their copies use the same files. */
export function copyChatMessageFileRefsBySourceIdMapTx(tx: Tx, copyIdOf: ReadonlyMap<string, string>): void {
  const rows = queries(tx).ofMessages.all({ ids: idList(copyIdOf.keys()) })
  insertRefs(
    tx,
    rows.map(({ fileEntryId, role, sourceId }) => ({ fileEntryId, role, sourceId: copyIdOf.get(sourceId)! })),
  )
}

function insertRefs(tx: Tx, refs: readonly NewFileRef[]): void {
  const now = Date.now()
  for (const ref of refs) queries(tx).insert.run({ ...ref, id: v4(), now })
}

const given = (name: string) => sql`${sql.placeholder(name)}`

const queries = prepareOnce((db) => ({
  insert: db
    .insert(chatMessageFileRefTable)
    .values({
      id: given('id'),
      fileEntryId: given('fileEntryId'),
      sourceId: given('sourceId'),
      role: given('role'),
      createdAt: given('now'),
      updatedAt: given('now'),
    })
    .prepare(),
  existingEntries: db
    .select({ id: fileEntryTable.id })
    .from(fileEntryTable)
    .where(isOneOf(fileEntryTable.id, sql.placeholder('ids')))
    .prepare(),
  ofMessages: db
    .select()
    .from(chatMessageFileRefTable)
    .where(isOneOf(chatMessageFileRefTable.sourceId, sql.placeholder('ids')))
    .prepare(),
  removeOf: db
    .delete(chatMessageFileRefTable)
    .where(eq(chatMessageFileRefTable.sourceId, sql.placeholder('messageId')))
    .prepare(),
}))
