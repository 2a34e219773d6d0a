import type { BetterSqlite3Driver, SqlExecutor } from './driver.ts'

/** A file of any other version is emptied: everything in it can be made again from the files of the base. */
export const INDEX_SCHEMA_VERSION = 2

/**
 * A text stands once, however many materials hold it, and so does the vector of each piece. The words of a piece are
 * indexed as `toIndexText` gives them; the index itself keeps no copy of the text.
 */
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS meta (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    schema_version INTEGER NOT NULL,
    base_id TEXT NOT NULL,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS content (
    content_hash TEXT PRIMARY KEY,
    text TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS material (
    material_id TEXT PRIMARY KEY,
    relative_path TEXT NOT NULL UNIQUE,
    current_content_hash TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS material_content ON material (current_content_hash);
  CREATE TABLE IF NOT EXISTS search_unit (
    unit_id INTEGER PRIMARY KEY AUTOINCREMENT,
    material_id TEXT NOT NULL REFERENCES material (material_id) ON DELETE CASCADE,
    unit_type TEXT NOT NULL,
    unit_index INTEGER NOT NULL,
    title TEXT,
    char_start INTEGER NOT NULL,
    char_end INTEGER NOT NULL,
    content_hash TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS search_unit_material ON search_unit (material_id, unit_index);
  CREATE INDEX IF NOT EXISTS search_unit_content ON search_unit (content_hash);
  CREATE TABLE IF NOT EXISTS search_text (
    fts_rowid INTEGER PRIMARY KEY AUTOINCREMENT,
    target_type TEXT NOT NULL,
    target_id INTEGER NOT NULL,
    kind TEXT NOT NULL,
    text TEXT NOT NULL,
    embedding_text_hash TEXT NOT NULL,
    UNIQUE (target_id, target_type, kind)
  );
  CREATE INDEX IF NOT EXISTS search_text_embedding ON search_text (embedding_text_hash);
  CREATE VIRTUAL TABLE IF NOT EXISTS search_text_fts USING fts5 (
    text, title, content='', contentless_delete=1,
    tokenize="porter unicode61 remove_diacritics 2 categories 'L* N* Co Mn Mc'"
  );
  CREATE TRIGGER IF NOT EXISTS search_text_deleted AFTER DELETE ON search_text BEGIN
    DELETE FROM search_text_fts WHERE rowid = old.fts_rowid;
  END;
  CREATE TABLE IF NOT EXISTS embedding (
    embedding_id INTEGER PRIMARY KEY AUTOINCREMENT,
    embedding_text_hash TEXT NOT NULL UNIQUE,
    vector_blob BLOB NOT NULL
  );
  CREATE TABLE IF NOT EXISTS embedding_sign (
    embedding_id INTEGER PRIMARY KEY REFERENCES embedding (embedding_id) ON DELETE CASCADE,
    signs BLOB NOT NULL
  );
`

const TABLES = [
  'search_text',
  'search_text_fts',
  'search_unit',
  'material',
  'content',
  'embedding_sign',
  'embedding',
  'meta',
]

export const createIndexSchema = (driver: BetterSqlite3Driver): void =>
  driver.transaction(() => driver.run(SCHEMA))

export const resetIndexSchema = (driver: BetterSqlite3Driver): void =>
  driver.transaction(() => {
    for (const table of TABLES) driver.run(`DROP TABLE IF EXISTS ${table}`)
    driver.run(SCHEMA)
  })

/** Null for a file that holds no index yet. */
export function readIndexSchemaVersion(executor: SqlExecutor): number | null {
  const { rows: tables } = executor.execute(
    "SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = 'meta'",
  )
  if (tables.length === 0) return null
  const { rows } = executor.execute<{ schema_version: unknown }>(
    'SELECT schema_version FROM meta WHERE id = 1',
  )
  const version = rows[0]?.schema_version
  return typeof version === 'number' ? version : null
}

/** The index says whose it is, so that a copied folder is never taken for another base. */
export function ensureIndexMeta(executor: SqlExecutor, { baseId }: { baseId: string }): void {
  const now = Date.now()
  executor.execute('INSERT OR IGNORE INTO meta VALUES (1, ?, ?, ?, ?)', [
    INDEX_SCHEMA_VERSION,
    baseId,
    now,
    now,
  ])
  const { rows } = executor.execute<{ base_id: string }>('SELECT base_id FROM meta WHERE id = 1')
  const stored = rows[0]?.base_id
  if (stored === baseId) return
  throw new Error(
    `index.sqlite belongs to a different base: expected base_id '${baseId}', found '${stored ?? '(none)'}'`,
  )
}
