import { sqliteTable, text } from 'drizzle-orm/sqlite-core'

import { bool, createUpdateTimestamps, json, orderKeyColumns, scopedOrderKeyIndex } from '../columns'
import { fileRefColumns, singleFileRefIndexes } from './fileEntry'

export const miniAppTable = sqliteTable(
  'mini_app',
  {
    appId: text().primaryKey(),
    /** Null for an app that the user added. */
    presetMiniAppId: text(),
    name: text().notNull(),
    url: text().notNull(),
    logoKey: text(),
    bordered: bool().notNull().default(true),
    background: text(),
    supportedRegions: json<('CN' | 'Global')[]>(),
    configuration: json<unknown>(),
    nameKey: text(),
    status: text({ enum: ['pinned', 'enabled', 'disabled'] })
      .notNull()
      .default('enabled'),
    ...orderKeyColumns,
    ...createUpdateTimestamps,
  },
  (t) => [scopedOrderKeyIndex('mini_app', 'status')(t)],
)

export const miniAppLogoFileRefTable = sqliteTable(
  'mini_app_logo_file_ref',
  {
    ...fileRefColumns<'logo'>(),
    sourceId: text()
      .notNull()
      .references(() => miniAppTable.appId, { onDelete: 'cascade' }),
  },
  (t) => singleFileRefIndexes('mini_app_logo_file_ref', t),
)
