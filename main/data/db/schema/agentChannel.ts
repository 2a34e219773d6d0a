import { CHANNEL_TYPES } from '@shared/data/channel'
import { index, primaryKey, sqliteTable, text } from 'drizzle-orm/sqlite-core'

import { bool, createUpdateTimestamps, json, sealedJson, uuidPrimaryKey } from '../columns'
import { agentTable } from './agent'
import { agentSessionTable } from './agentSession'
import { jobScheduleTable } from './job'

/** A chat platform on which an agent answers. */
export const agentChannelTable = sqliteTable(
  'agent_channel',
  {
    id: uuidPrimaryKey(),
    type: text({ enum: CHANNEL_TYPES }).notNull(),
    name: text().notNull(),
    agentId: text().references(() => agentTable.id, { onDelete: 'set null' }),
    /** The session that the channel talks in now. */
    sessionId: text().references(() => agentSessionTable.id, { onDelete: 'set null' }),
    workspace: json<{ type: 'system' } | { type: 'user'; workspaceId: string }>().notNull(),
    config: sealedJson<Record<string, unknown>>('agent_channel.config', {}).notNull(),
    isActive: bool().notNull().default(true),
    activeChatIds: json<string[]>().notNull().default([]),
    /** Null follows the agent. */
    permissionMode: text(),
    ...createUpdateTimestamps,
  },
  (t) => [
    index('agent_channel_agent_id_idx').on(t.agentId),
    index('agent_channel_type_idx').on(t.type),
    index('agent_channel_session_id_idx').on(t.sessionId),
  ],
)

/** The scheduled tasks that report to a channel. */
export const agentChannelTaskTable = sqliteTable(
  'agent_channel_task',
  {
    channelId: text()
      .notNull()
      .references(() => agentChannelTable.id, { onDelete: 'cascade' }),
    taskId: text()
      .notNull()
      .references(() => jobScheduleTable.id, { onDelete: 'cascade' }),
  },
  (t) => [
    primaryKey({ columns: [t.channelId, t.taskId] }),
    index('agent_channel_task_channel_id_idx').on(t.channelId),
    index('agent_channel_task_task_id_idx').on(t.taskId),
  ],
)
