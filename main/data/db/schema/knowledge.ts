import { sql } from 'drizzle-orm'
import { check, index, integer, real, sqliteTable, text, type AnySQLiteColumn } from 'drizzle-orm/sqlite-core'

import { createUpdateTimestamps, json, uuidPrimaryKey, uuidPrimaryKeyOrdered } from '../columns'
import { groupTable } from './group'
import { userModelTable } from './userModel'

export const knowledgeBaseTable = sqliteTable(
  'knowledge_base',
  {
    /** Also names the directory of the base. */
    id: uuidPrimaryKey(),
    name: text().notNull(),
    groupId: text().references(() => groupTable.id, { onDelete: 'set null' }),
    /** Width of the vectors; set exactly when an embedding model is. */
    dimensions: integer(),
    /** A model that embeds a base can't be deleted. */
    embeddingModelId: text().references(() => userModelTable.id),
    status: text({ enum: ['completed', 'failed'] })
      .notNull()
      .default('completed'),
    error: text(),
    rerankModelId: text().references(() => userModelTable.id, { onDelete: 'set null' }),
    fileProcessorId: text(),
    chunkSize: integer().notNull().default(1024),
    chunkOverlap: integer().notNull().default(200),
    chunkStrategy: text({ enum: ['structured', 'delimiter'] })
      .notNull()
      .default('structured'),
    /** In escaped form: the default is the four characters of two line breaks. */
    chunkSeparator: text().notNull().default('\\n\\n'),
    threshold: real(),
    documentCount: integer(),
    ...createUpdateTimestamps,
  },
  (t) => [
    index('knowledge_base_group_id_idx').on(t.groupId),
    index('knowledge_base_embedding_model_id_idx').on(t.embeddingModelId),
    index('knowledge_base_rerank_model_id_idx').on(t.rerankModelId),
  ],
)

export type StoredKnowledgeItemData = {
  source: string
  relativePath?: string
  indexedRelativePath?: string
  processedBy?: string
  url?: string
  content?: string
}

export const knowledgeItemTable = sqliteTable(
  'knowledge_item',
  {
    id: uuidPrimaryKeyOrdered(),
    baseId: text()
      .notNull()
      .references(() => knowledgeBaseTable.id, { onDelete: 'cascade' }),
    /** The directory item that holds this one. */
    groupId: text().references((): AnySQLiteColumn => knowledgeItemTable.id, { onDelete: 'cascade' }),
    type: text({ enum: ['file', 'url', 'note', 'directory'] }).notNull(),
    data: json<StoredKnowledgeItemData>().notNull(),
    status: text({
      enum: ['preparing', 'processing', 'reading', 'embedding', 'completed', 'failed', 'deleting'],
    }).notNull(),
    error: text(),
    ...createUpdateTimestamps,
  },
  (t) => [
    index('knowledge_item_base_id_group_id_idx').on(t.baseId, t.groupId),
    index('knowledge_item_group_id_idx').on(t.groupId),
    index('knowledge_item_status_idx').on(t.status),
    check('knowledge_item_type_check', sql`type IN ('file', 'url', 'note', 'directory')`),
    check(
      'knowledge_item_status_check',
      sql`status IN ('preparing', 'processing', 'reading', 'embedding', 'completed', 'failed', 'deleting')`,
    ),
    check('knowledge_item_error_check', sql`(status = 'failed') = (error IS NOT NULL AND error <> '')`),
  ],
)
