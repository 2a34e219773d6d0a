import { index, primaryKey, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core'

import {
  bool,
  createUpdateDeleteTimestamps,
  createUpdateTimestamps,
  json,
  jsonWithSealed,
  orderKeyColumns,
  orderKeyIndex,
  uuidPrimaryKey,
} from '../columns'
import { knowledgeBaseTable } from './knowledge'
import { mcpServerTable } from './mcpServer'
import { userModelTable } from './userModel'

type StoredAgentConfiguration = { env_vars?: Record<string, string>; [field: string]: unknown }

export const agentTable = sqliteTable(
  'agent',
  {
    /** Also names the agent's data directory. */
    id: uuidPrimaryKey(),
    type: text().notNull(),
    name: text().notNull(),
    description: text(),
    instructions: text().notNull().default(''),
    model: text().references(() => userModelTable.id, { onDelete: 'set null' }),
    planModel: text().references(() => userModelTable.id, { onDelete: 'set null' }),
    smallModel: text().references(() => userModelTable.id, { onDelete: 'set null' }),
    disabledTools: json<string[]>(),
    configuration: jsonWithSealed<StoredAgentConfiguration>('agent.configuration', ['env_vars']),
    ...orderKeyColumns,
    ...createUpdateDeleteTimestamps,
  },
  (t) => [
    orderKeyIndex('agent')(t),
    index('agent_model_idx').on(t.model),
    index('agent_plan_model_idx').on(t.planModel),
    index('agent_small_model_idx').on(t.smallModel),
  ],
)

/** A skill in the library that all agents share. */
export const agentGlobalSkillTable = sqliteTable(
  'agent_global_skill',
  {
    id: uuidPrimaryKey(),
    name: text().notNull(),
    description: text(),
    folderName: text().notNull(),
    source: text({ enum: ['marketplace', 'zip', 'local', 'system', 'builtin'] }).notNull(),
    sourceUrl: text(),
    namespace: text(),
    author: text(),
    version: text(),
    sourceTags: json<string[]>().notNull().default([]),
    contentHash: text().notNull(),
    isEnabled: bool().notNull().default(false),
    ...createUpdateTimestamps,
  },
  (t) => [uniqueIndex('agent_global_skill_folder_name_unique').on(t.folderName)],
)

const agentId = () =>
  text()
    .notNull()
    .references(() => agentTable.id, { onDelete: 'cascade' })

export const agentSkillTable = sqliteTable(
  'agent_skill',
  {
    agentId: agentId(),
    skillId: text()
      .notNull()
      .references(() => agentGlobalSkillTable.id, { onDelete: 'cascade' }),
    isEnabled: bool().notNull().default(true),
    ...createUpdateTimestamps,
  },
  (t) => [primaryKey({ columns: [t.agentId, t.skillId] }), index('agent_skill_skill_id_idx').on(t.skillId)],
)

/** The links are listed by `createdAt`: links written together need increasing times. */
export const agentMcpServerTable = sqliteTable(
  'agent_mcp_server',
  {
    agentId: agentId(),
    mcpServerId: text()
      .notNull()
      .references(() => mcpServerTable.id, { onDelete: 'cascade' }),
    ...createUpdateTimestamps,
  },
  (t) => [
    primaryKey({ columns: [t.agentId, t.mcpServerId] }),
    index('agent_mcp_server_mcp_server_id_idx').on(t.mcpServerId),
  ],
)

export const agentKnowledgeBaseTable = sqliteTable(
  'agent_knowledge_base',
  {
    agentId: agentId(),
    knowledgeBaseId: text()
      .notNull()
      .references(() => knowledgeBaseTable.id, { onDelete: 'cascade' }),
    ...createUpdateTimestamps,
  },
  (t) => [
    primaryKey({ columns: [t.agentId, t.knowledgeBaseId] }),
    index('agent_knowledge_base_knowledge_base_id_idx').on(t.knowledgeBaseId),
  ],
)
