import { sqliteTable, text } from 'drizzle-orm/sqlite-core'

import { createUpdateTimestamps, json } from '../columns'

/** Small facts that the application keeps about itself, such as which seeders have run. */
export const appStateTable = sqliteTable('app_state', {
  key: text().primaryKey(),
  value: json<Record<string, unknown>>().notNull(),
  description: text(),
  ...createUpdateTimestamps,
})
