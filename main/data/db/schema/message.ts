import type { MessageData, MessageSnapshot, MessageStats } from '@shared/data/message'
import { sql } from 'drizzle-orm'
import { index, integer, sqliteTable, text, uniqueIndex, type AnySQLiteColumn } from 'drizzle-orm/sqlite-core'

import { createUpdateDeleteTimestamps, json, uuidPrimaryKeyOrdered } from '../columns'
import { fileRefColumns, fileRefIndexes } from './fileEntry'
import { topicTable } from './topic'

/** The columns of messages in topics and in agent sessions that the database itself keeps right. */
export const searchColumns = {
  /** Written by triggers alone (see fullText.ts). RETURNING shows it as it was before them. */
  searchableText: text().notNull().default(''),
  ftsRowid: integer(),
}

/** What the tree of a topic tells of the parts of a message. */
export interface MessageOutline {
  preview: string
  isContextBoundary?: true
  isBlank?: true
}

/**
 * The messages of a topic form a tree below its root. SQLite stops a cascade at 1,000 levels, and a
 * conversation is one long chain: set `parentId` of the rows to be deleted to null first.
 */
export const messageTable = sqliteTable(
  'message',
  {
    id: uuidPrimaryKeyOrdered(),
    topicId: text()
      .notNull()
      .references(() => topicTable.id, { onDelete: 'cascade' }),
    parentId: text().references((): AnySQLiteColumn => messageTable.id, { onDelete: 'cascade' }),
    role: text({ enum: ['root', 'user', 'assistant', 'system'] }).notNull(),
    data: json<MessageData>().notNull(),
    status: text({ enum: ['pending', 'success', 'error', 'paused'] }).notNull(),
    /** 0 for a message outside any group of replies. */
    siblingsGroupId: integer().notNull().default(0),
    /** No foreign key: an answer stays when its model is gone. */
    modelId: text(),
    messageSnapshot: json<MessageSnapshot>(),
    stats: json<MessageStats>(),
    compactionSummary: text(),
    /** Null where `data` was written by somebody who didn't know of it. */
    outline: json<MessageOutline>(),
    ...searchColumns,
    ...createUpdateDeleteTimestamps,
  },
  (t) => [
    uniqueIndex('message_fts_rowid_unique').on(t.ftsRowid),
    uniqueIndex('message_topic_root_unique')
      .on(t.topicId)
      .where(sql`role = 'root'`),
    // All that the tree of a topic shows: a long one is read from a few pages instead of thousands.
    index('message_tree_idx').on(
      t.topicId,
      t.createdAt,
      t.id,
      t.parentId,
      t.siblingsGroupId,
      t.role,
      t.status,
      t.modelId,
      t.deletedAt,
      t.outline,
    ),
    index('message_parent_id_idx').on(t.parentId),
    index('message_created_at_idx').on(t.createdAt, t.id),
    index('message_pending_idx')
      .on(t.id)
      .where(sql`status = 'pending'`),
  ],
)

export const chatMessageFileRefTable = sqliteTable(
  'chat_message_file_ref',
  {
    ...fileRefColumns<'attachment' | 'tool_output'>(),
    sourceId: text()
      .notNull()
      .references(() => messageTable.id, { onDelete: 'cascade' }),
  },
  (t) => fileRefIndexes('chat_message_file_ref', t),
)
