import { sqliteTable, text, uniqueIndex } from 'drizzle-orm/sqlite-core'

import {
  createUpdateTimestamps,
  entityType,
  orderKeyColumns,
  scopedOrderKeyIndex,
  uuidPrimaryKey,
} from '../columns'

/** Whoever deletes an entity deletes its pin too: no foreign key leads to it. */
export const pinTable = sqliteTable(
  'pin',
  {
    id: uuidPrimaryKey(),
    entityType: entityType(),
    entityId: text().notNull(),
    ...orderKeyColumns,
    ...createUpdateTimestamps,
  },
  (t) => [
    uniqueIndex('pin_entity_type_entity_id_unique').on(t.entityType, t.entityId),
    scopedOrderKeyIndex('pin', 'entityType')(t),
  ],
)
