import type { MessageData, MessageSnapshot, MessageStats } from '@shared/data/message'
import { sql } from 'drizzle-orm'
import { index, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core'

import {
  bool,
  createUpdateTimestamps,
  json,
  orderKeyColumns,
  orderKeyIndex,
  uuidPrimaryKey,
  uuidPrimaryKeyOrdered,
} from '../columns'
import { agentTable } from './agent'
import { fileRefColumns, fileRefIndexes } from './fileEntry'
import { jobScheduleTable } from './job'
import { searchColumns } from './message'

export const agentWorkspaceTable = sqliteTable(
  'agent_workspace',
  {
    id: uuidPrimaryKey(),
    name: text().notNull(),
    path: text().notNull(),
    type: text({ enum: ['user', 'system'] }).notNull(),
    ...orderKeyColumns,
    ...createUpdateTimestamps,
  },
  (t) => [uniqueIndex('agent_workspace_path_unique').on(t.path), orderKeyIndex('agent_workspace')(t)],
)

export const agentSessionTable = sqliteTable(
  'agent_session',
  {
    id: uuidPrimaryKey(),
    /** Null when the agent is gone and its sessions were kept. */
    agentId: text().references(() => agentTable.id, { onDelete: 'set null' }),
    name: text().notNull().default(''),
    isNameManuallyEdited: bool().notNull().default(false),
    description: text(),
    workspaceId: text()
      .notNull()
      .references(() => agentWorkspaceTable.id),
    traceId: text(),
    /** The scheduled task whose runs all go on in this session. */
    taskScheduleId: text().references(() => jobScheduleTable.id, { onDelete: 'set null' }),
    ...orderKeyColumns,
    ...createUpdateTimestamps,
  },
  (t) => [
    uniqueIndex('agent_session_task_schedule_id_unique').on(t.taskScheduleId),
    orderKeyIndex('agent_session')(t),
    index('agent_session_agent_id_idx').on(t.agentId),
    index('agent_session_workspace_id_idx').on(t.workspaceId),
    index('agent_session_updated_at_idx').on(t.updatedAt),
  ],
)

export const agentSessionMessageTable = sqliteTable(
  'agent_session_message',
  {
    id: uuidPrimaryKeyOrdered(),
    sessionId: text()
      .notNull()
      .references(() => agentSessionTable.id, { onDelete: 'cascade' }),
    role: text({ enum: ['user', 'assistant', 'system'] }).notNull(),
    data: json<MessageData>().notNull(),
    status: text({ enum: ['pending', 'success', 'error', 'paused'] }).notNull(),
    modelId: text(),
    messageSnapshot: json<MessageSnapshot>(),
    stats: json<MessageStats>(),
    runtimeResumeToken: text(),
    ...searchColumns,
    ...createUpdateTimestamps,
  },
  (t) => [
    uniqueIndex('agent_session_message_fts_rowid_unique').on(t.ftsRowid),
    index('agent_session_message_session_id_created_at_idx').on(t.sessionId, t.createdAt, t.id),
    index('agent_session_message_created_at_idx').on(t.createdAt, t.id),
    index('agent_session_message_pending_idx')
      .on(t.id)
      .where(sql`status = 'pending'`),
  ],
)

export const agentSessionMessageFileRefTable = sqliteTable(
  'agent_session_message_file_ref',
  {
    ...fileRefColumns<'attachment' | 'tool_output'>(),
    sourceId: text()
      .notNull()
      .references(() => agentSessionMessageTable.id, { onDelete: 'cascade' }),
  },
  (t) => fileRefIndexes('agent_session_message_file_ref', t),
)
