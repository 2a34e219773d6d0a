import { index, integer, primaryKey, sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core'

import { createTimestamp, createUpdateTimestamps, entityType, uuidPrimaryKey } from '../columns'

export const tagTable = sqliteTable(
  'tag',
  {
    id: uuidPrimaryKey(),
    name: text().notNull(),
    color: text(),
    ...createUpdateTimestamps,
  },
  (t) => [uniqueIndex('tag_name_unique').on(t.name)],
)

/** Whoever deletes an entity deletes its links too: no foreign key leads to it. */
export const entityTagTable = sqliteTable(
  'entity_tag',
  {
    entityType: entityType(),
    entityId: text().notNull(),
    tagId: text()
      .notNull()
      .references(() => tagTable.id, { onDelete: 'cascade' }),
    createdAt: integer().notNull().$defaultFn(createTimestamp),
  },
  (t) => [
    primaryKey({ columns: [t.entityType, t.entityId, t.tagId] }),
    index('entity_tag_tag_id_idx').on(t.tagId),
  ],
)
