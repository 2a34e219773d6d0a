import { sqliteTable, text } from 'drizzle-orm/sqlite-core'

import { createUpdateTimestamps, orderKeyColumns, orderKeyIndex, uuidPrimaryKey } from '../columns'
import { fileRefColumns, fileRefIndexes } from './fileEntry'

/** Names its provider without a foreign key: a painting outlives it. */
export const paintingTable = sqliteTable(
  'painting',
  {
    id: uuidPrimaryKey(),
    providerId: text().notNull(),
    modelId: text(),
    prompt: text().notNull().default(''),
    ...orderKeyColumns,
    ...createUpdateTimestamps,
  },
  (t) => [orderKeyIndex('painting')(t)],
)

/** Shown in the order of insertion (rowid). */
export const paintingFileRefTable = sqliteTable(
  'painting_file_ref',
  {
    ...fileRefColumns<'output' | 'input'>(),
    sourceId: text()
      .notNull()
      .references(() => paintingTable.id, { onDelete: 'cascade' }),
  },
  (t) => fileRefIndexes('painting_file_ref', t),
)
