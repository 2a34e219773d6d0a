import { index, sqliteTable, text } from 'drizzle-orm/sqlite-core'

import { bool, createUpdateTimestamps, uuidPrimaryKey } from '../columns'

export const translateLanguageTable = sqliteTable('translate_language', {
  langCode: text().primaryKey(),
  value: text().notNull(),
  emoji: text().notNull(),
  ...createUpdateTimestamps,
})

/** Detection may name a language that is not in the list, so the codes are no foreign keys. */
export const translateHistoryTable = sqliteTable(
  'translate_history',
  {
    id: uuidPrimaryKey(),
    sourceText: text().notNull(),
    targetText: text().notNull(),
    sourceLanguage: text(),
    targetLanguage: text(),
    star: bool().notNull().default(false),
    ...createUpdateTimestamps,
  },
  (t) => [index('translate_history_created_at_idx').on(t.createdAt, t.id)],
)
