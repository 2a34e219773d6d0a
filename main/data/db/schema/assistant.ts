import type { AssistantSettings } from '@shared/data/assistant'
import { index, primaryKey, sqliteTable, text } from 'drizzle-orm/sqlite-core'

import {
  createUpdateDeleteTimestamps,
  createUpdateTimestamps,
  json,
  orderKeyColumns,
  orderKeyIndex,
  uuidPrimaryKey,
} from '../columns'
import { groupTable } from './group'
import { knowledgeBaseTable } from './knowledge'
import { mcpServerTable } from './mcpServer'
import { userModelTable } from './userModel'

export const assistantTable = sqliteTable(
  'assistant',
  {
    id: uuidPrimaryKey(),
    name: text().notNull(),
    prompt: text().notNull().default(''),
    emoji: text().notNull().default('🌟'),
    description: text().notNull().default(''),
    settings: json<AssistantSettings>().notNull(),
    modelId: text().references(() => userModelTable.id, { onDelete: 'set null' }),
    groupId: text().references(() => groupTable.id, { onDelete: 'set null' }),
    ...orderKeyColumns,
    ...createUpdateDeleteTimestamps,
  },
  (t) => [
    orderKeyIndex('assistant')(t),
    index('assistant_model_id_idx').on(t.modelId),
    index('assistant_group_id_idx').on(t.groupId),
  ],
)

/** The links are listed by `createdAt`: links written together need increasing times. */
export const assistantMcpServerTable = sqliteTable(
  'assistant_mcp_server',
  {
    assistantId: text()
      .notNull()
      .references(() => assistantTable.id, { onDelete: 'cascade' }),
    mcpServerId: text()
      .notNull()
      .references(() => mcpServerTable.id, { onDelete: 'cascade' }),
    ...createUpdateTimestamps,
  },
  (t) => [
    primaryKey({ columns: [t.assistantId, t.mcpServerId] }),
    index('assistant_mcp_server_mcp_server_id_idx').on(t.mcpServerId),
  ],
)

export const assistantKnowledgeBaseTable = sqliteTable(
  'assistant_knowledge_base',
  {
    assistantId: text()
      .notNull()
      .references(() => assistantTable.id, { onDelete: 'cascade' }),
    knowledgeBaseId: text()
      .notNull()
      .references(() => knowledgeBaseTable.id, { onDelete: 'cascade' }),
    ...createUpdateTimestamps,
  },
  (t) => [
    primaryKey({ columns: [t.assistantId, t.knowledgeBaseId] }),
    index('assistant_knowledge_base_knowledge_base_id_idx').on(t.knowledgeBaseId),
  ],
)
