import { primaryKey, sqliteTable, text } from 'drizzle-orm/sqlite-core'

import { bool, createUpdateTimestamps } from '../columns'

/** What the tree of notes remembers of a file or folder; the text itself is the file. */
export const noteTable = sqliteTable(
  'note',
  {
    rootPath: text().notNull(),
    path: text().notNull(),
    isStarred: bool().notNull().default(false),
    isExpanded: bool().notNull().default(false),
    ...createUpdateTimestamps,
  },
  (t) => [primaryKey({ columns: [t.rootPath, t.path] })],
)
