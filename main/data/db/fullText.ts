import type { MessagePart } from '@shared/data/message'
import { getTableName, type SQL, sql } from 'drizzle-orm'

import type { Tx } from './connection'
import type { agentSessionMessageTable, messageTable } from './schema'

/**
 * The full-text tables and the triggers that keep them: a message gets its `searchable_text` and its row in
 * the index from its parts, whoever writes them. Whoever writes or deletes very many at once may leave the index
 * to upkeep.ts by listing them in "…_fts_waiting". Run at every open, so every statement creates only what is
 * missing; to change one, drop the old one in a numbered migration.
 */

type MessageTable = typeof messageTable | typeof agentSessionMessageTable

/** Before very many messages are deleted: taking thousands of texts out of the index would hold up every window. */
export function leaveIndexToUpkeepTx(tx: Tx, table: MessageTable, isDeleted: SQL): void {
  const index = `${getTableName(table)}_fts`
  tx.run(sql`
    insert into ${sql.identifier(`${index}_waiting`)}
    select fts_rowid, searchable_text from ${sql.identifier(`${index}_source`)}
    where fts_rowid in (select fts_rowid from ${table} where ${isDeleted}) on conflict do nothing`)
}

const TEXT = "json_extract(value, '$.text')"
const CONTENT = "json_extract(value, '$.data.content')"

/**
 * A message is found by so many characters of its beginning, some 16,000 words. SQLite puts them into the index in one
 * piece, for 10 to 40 ms, while every window waits.
 */
const MAX_CHARS = 100_000

/** The readable text of the messages in a table, by the type of their parts. */
const TEXTS: Record<string, Record<string, string>> = {
  message: {
    text: TEXT,
    reasoning: TEXT,
    'data-code': CONTENT,
    'data-translation': CONTENT,
    'data-compact': CONTENT,
  },
  agent_session_message: { text: TEXT, reasoning: TEXT },
}

/**
 * What the triggers would find in a message of these parts. Written along with them it spares SQLite a walk through all
 * of the message, and writing it a second time.
 */
export function textToSearch(table: MessageTable, parts: readonly MessagePart[]): SQL {
  const name = getTableName(table)
  const readable = parts.filter(({ type }) => type in TEXTS[name]!)
  const beginnings = readable.map((part) =>
    // A character takes up to two places.
    'text' in part ? { type: part.type, text: part.text.slice(0, 2 * MAX_CHARS) } : part,
  )
  const data = JSON.stringify({ parts: beginnings })
  return sql`(SELECT ${sql.raw(searchableText(name))} FROM (SELECT ${data} AS data) AS new)`
}

const insertTrigger = (table: string) => `
  CREATE TRIGGER IF NOT EXISTS ${table}_fts_insert AFTER INSERT ON ${table} WHEN NEW.fts_rowid IS NULL BEGIN
    UPDATE ${table} SET fts_rowid = ${nextRowid(table)}, searchable_text = ${searchableText(table)}
    WHERE id = NEW.id;
    INSERT INTO ${table}_fts(rowid, searchable_text)
      SELECT fts_rowid, searchable_text FROM ${table}_fts_source
      WHERE fts_rowid = (SELECT fts_rowid FROM ${table} WHERE id = NEW.id);
  END`

/** Never one that the index may still hold. */
export const nextRowid = (table: string) => `(SELECT COALESCE(MAX(fts_rowid), 0) + 1 FROM
  (SELECT MAX(fts_rowid) AS fts_rowid FROM ${table} UNION ALL SELECT MAX(fts_rowid) FROM ${table}_fts_waiting))`

export const fullTextStatements = Object.keys(TEXTS).flatMap(statementsFor)

function statementsFor(table: string): string[] {
  const index = `${table}_fts`
  const removeOld = `INSERT INTO ${index}(${index}, rowid, searchable_text)
      VALUES ('delete', OLD.fts_rowid, ${indexed('OLD.searchable_text')});`
  const isInStep = `NOT EXISTS (SELECT 1 FROM ${index}_waiting WHERE fts_rowid = OLD.fts_rowid)`
  return [
    `CREATE VIEW IF NOT EXISTS ${index}_source AS
      SELECT fts_rowid, ${indexed('searchable_text')} AS searchable_text FROM ${table}`,
    `CREATE VIRTUAL TABLE IF NOT EXISTS ${index}
      USING fts5(searchable_text, content='${index}_source', content_rowid='fts_rowid', tokenize='trigram')`,
    `CREATE VIRTUAL TABLE IF NOT EXISTS ${index}_terms USING fts5vocab(${index}, instance)`,
    // Rows that upkeep.ts has yet to bring in step, with the text that the index still holds.
    `CREATE TABLE IF NOT EXISTS ${index}_waiting (fts_rowid INTEGER PRIMARY KEY, indexed_text TEXT)`,
    // No write merges the pieces of the index on its way; upkeep.ts does that between them.
    ...Object.entries({ automerge: 0, crisismerge: 1000 }).map(
      ([option, value]) => `INSERT INTO ${index}(${index}, rank)
        SELECT '${option}', ${value} WHERE NOT EXISTS (SELECT 1 FROM ${index}_config WHERE k = '${option}')`,
    ),
    insertTrigger(table),
    // Whoever writes the text along with the data has it from `textToSearch`.
    `CREATE TRIGGER IF NOT EXISTS ${table}_data_update AFTER UPDATE OF data ON ${table}
      WHEN OLD.data IS NOT NEW.data AND OLD.searchable_text IS NEW.searchable_text BEGIN
        -- Every write of a message writes all of it, and may be large.
        UPDATE ${table} SET searchable_text = found.t FROM (SELECT ${searchableText(table)} AS t) AS found
        WHERE id = NEW.id AND searchable_text IS NOT found.t;
      END`,
    `CREATE TRIGGER IF NOT EXISTS ${table}_fts_update AFTER UPDATE OF searchable_text ON ${table}
      WHEN OLD.fts_rowid = NEW.fts_rowid AND OLD.searchable_text IS NOT NEW.searchable_text AND ${isInStep} BEGIN
        ${removeOld}
        INSERT INTO ${index}(rowid, searchable_text) VALUES (NEW.fts_rowid, ${indexed('NEW.searchable_text')});
      END`,
    `CREATE TRIGGER IF NOT EXISTS ${table}_fts_delete AFTER DELETE ON ${table} WHEN ${isInStep} BEGIN
        ${removeOld}
      END`,
  ]
}

/** The index knows sequences of three characters; with this end, also a short last word begins one. */
function indexed(text: string): string {
  return `${text} || char(10, 10)`
}

function searchableText(table: string): string {
  const cases = Object.entries(TEXTS[table]!).map(([type, text]) => `WHEN '${type}' THEN ${text}`)
  return `(SELECT COALESCE(substr(group_concat(t, char(10)), 1, ${MAX_CHARS}), '') FROM
    -- The limit keeps SQLite from taking each text out of the parts twice.
    (SELECT substr(CASE json_extract(value, '$.type') ${cases.join(' ')} END, 1, ${MAX_CHARS}) AS t
      FROM jsonb_each(NEW.data, '$.parts') ORDER BY key LIMIT -1)
    WHERE t <> '')`
}
