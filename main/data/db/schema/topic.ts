import { index, sqliteTable, text } from 'drizzle-orm/sqlite-core'

import {
  bool,
  createUpdateDeleteTimestamps,
  orderKeyColumns,
  orderKeyIndex,
  uuidPrimaryKey,
} from '../columns'
import { assistantTable } from './assistant'

export const topicTable = sqliteTable(
  'topic',
  {
    id: uuidPrimaryKey(),
    name: text().notNull().default(''),
    isNameManuallyEdited: bool().notNull().default(false),
    assistantId: text().references(() => assistantTable.id, { onDelete: 'set null' }),
    /** A message, never the root. No foreign key, since messages already refer to their topic. */
    activeNodeId: text(),
    traceId: text(),
    ...orderKeyColumns,
    ...createUpdateDeleteTimestamps,
  },
  (t) => [
    orderKeyIndex('topic')(t),
    index('topic_assistant_id_idx').on(t.assistantId),
    index('topic_updated_at_idx').on(t.updatedAt),
  ],
)
