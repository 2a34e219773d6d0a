import { sql } from 'drizzle-orm'
import {
  check,
  index,
  integer,
  sqliteTable,
  text,
  uniqueIndex,
  type SQLiteColumn,
} from 'drizzle-orm/sqlite-core'

import {
  createUpdateDeleteTimestamps,
  createUpdateTimestamps,
  uuidPrimaryKey,
  uuidPrimaryKeyOrdered,
} from '../columns'

/** A file in the application's own store ("internal") or one of the user's ("external"). */
export const fileEntryTable = sqliteTable(
  'file_entry',
  {
    /** Also names the stored bytes, so the file store draws it before it writes them. */
    id: uuidPrimaryKeyOrdered(),
    origin: text({ enum: ['internal', 'external'] }).notNull(),
    /** Without the extension. */
    name: text().notNull(),
    ext: text(),
    size: integer(),
    /** Null while unknown or while a write is under way. */
    contentHash: text(),
    externalPath: text(),
    cleanupPolicy: text({ enum: ['manual', 'delete_when_unreferenced'] })
      .notNull()
      .default('manual'),
    ...createUpdateDeleteTimestamps,
  },
  (t) => [
    uniqueIndex('fe_external_path_unique_idx').on(t.externalPath),
    /** To look for another spelling: only the disk knows whether that is the same file. */
    index('fe_external_path_lower_idx').on(sql`lower(external_path)`),
    index('fe_deleted_at_idx').on(t.deletedAt),
    index('fe_created_at_idx').on(t.createdAt),
    index('fe_content_hash_idx').on(t.contentHash),
    check('fe_origin_check', sql`origin IN ('internal', 'external')`),
    check('fe_cleanup_policy_check', sql`cleanup_policy IN ('manual', 'delete_when_unreferenced')`),
    check(
      'fe_origin_consistency',
      sql`(origin = 'internal' AND external_path IS NULL) OR (origin = 'external' AND external_path IS NOT NULL)`,
    ),
    check('fe_external_no_delete', sql`origin <> 'external' OR deleted_at IS NULL`),
    check('fe_contenthash_external_null', sql`origin <> 'external' OR content_hash IS NULL`),
    check(
      'fe_size_internal_only',
      sql`(origin = 'internal' AND size IS NOT NULL AND size >= 0) OR (origin = 'external' AND size IS NULL)`,
    ),
  ],
)

/**
 * The tables named "…_file_ref" say which record uses which file; a file that none of them names may
 * be cleaned up. Each adds its own `sourceId`.
 */
export const fileRefColumns = <Role extends string>() => ({
  id: uuidPrimaryKey(),
  fileEntryId: text()
    .notNull()
    .references(() => fileEntryTable.id, { onDelete: 'cascade' }),
  role: text().$type<Role>().notNull(),
  ...createUpdateTimestamps,
})

type FileRef = { fileEntryId: SQLiteColumn; sourceId: SQLiteColumn; role: SQLiteColumn }

/** A record that refers to several files. */
export const fileRefIndexes = (table: string, t: FileRef) => [
  uniqueIndex(`${table}_source_file_role_unique`).on(t.sourceId, t.fileEntryId, t.role),
  index(`${table}_file_entry_id_idx`).on(t.fileEntryId),
]

/** A record that has one file at most. */
export const singleFileRefIndexes = (table: string, t: FileRef) => [
  uniqueIndex(`${table}_source_id_unique`).on(t.sourceId),
  index(`${table}_file_entry_id_idx`).on(t.fileEntryId),
]
