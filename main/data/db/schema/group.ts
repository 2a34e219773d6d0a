import { sqliteTable, text } from 'drizzle-orm/sqlite-core'

import {
  createUpdateTimestamps,
  entityType,
  orderKeyColumns,
  scopedOrderKeyIndex,
  uuidPrimaryKey,
} from '../columns'

export const groupTable = sqliteTable(
  'group',
  {
    id: uuidPrimaryKey(),
    entityType: entityType(),
    name: text().notNull(),
    ...orderKeyColumns,
    ...createUpdateTimestamps,
  },
  (t) => [scopedOrderKeyIndex('group', 'entityType')(t)],
)
