import { primaryKey, sqliteTable, text } from 'drizzle-orm/sqlite-core'

import { createUpdateTimestamps } from '../columns'
import type { StoredPreference } from '../preferences'

/** Read and written through preferences.ts, which seals the secret ones. */
export const preferenceTable = sqliteTable(
  'preference',
  {
    scope: text().notNull(),
    key: text().notNull(),
    value: text().$type<StoredPreference>(),
    ...createUpdateTimestamps,
  },
  (t) => [primaryKey({ columns: [t.scope, t.key] })],
)
