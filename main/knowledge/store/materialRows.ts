import { createHash } from 'node:crypto'

import type { SqlExecutor } from './driver.ts'
import { packSigns, packVector, type Vector } from './vectors.ts'
import { toIndexText } from './words.ts'

/** What a material has in the tables of an index: its pieces, their words and their vectors. */

interface IndexPiece {
  unitType: 'chunk'
  unitIndex: number
  charStart: number
  charEnd: number
  text: string
  /** Of the text. */
  hash: string
}

export interface IndexEmbedding {
  embeddingTextHash: string
  vector: Vector
}

/** Equal texts have equal hashes; the vector of a piece is found by it. */
export const hashEmbeddingText = (text: string): string =>
  createHash('sha256').update(text).digest('base64url')

export interface AddedVector {
  id: number
  signs: Uint8Array
}

/** Answers the hashes of the texts that it had. */
export function removeMaterial(tx: SqlExecutor, materialId: string): string[] {
  const ofMaterial = `target_type = 'search_unit'
    AND target_id IN (SELECT unit_id FROM search_unit WHERE material_id = ?)`
  const { rows } = tx.execute<{ hash: string }>(
    `SELECT DISTINCT embedding_text_hash AS hash FROM search_text WHERE ${ofMaterial}`,
    [materialId],
  )
  tx.execute(`DELETE FROM search_text WHERE ${ofMaterial}`, [materialId])
  const { rows: contents } = tx.execute<{ hash: string }>(
    'SELECT current_content_hash AS hash FROM material WHERE material_id = ?',
    [materialId],
  )
  tx.execute('DELETE FROM material WHERE material_id = ?', [materialId])
  for (const { hash } of contents) {
    tx.execute(
      `DELETE FROM content WHERE content_hash = ?
        AND NOT EXISTS (SELECT 1 FROM material WHERE current_content_hash = content_hash)`,
      [hash],
    )
  }
  return rows.map(({ hash }) => hash)
}

export function insertUnit(
  tx: SqlExecutor,
  materialId: string,
  contentHash: string,
  title: string,
  { unitType, unitIndex, charStart, charEnd, text, hash }: IndexPiece,
): void {
  tx.execute(
    `INSERT INTO search_unit (material_id, unit_type, unit_index, char_start, char_end, content_hash)
      VALUES (?, ?, ?, ?, ?, ?)`,
    [materialId, unitType, unitIndex, charStart, charEnd, contentHash],
  )
  tx.execute(
    `INSERT INTO search_text (target_type, target_id, kind, text, embedding_text_hash)
      VALUES ('search_unit', last_insert_rowid(), 'body', ?, ?)`,
    [text, hash],
  )
  tx.execute('INSERT INTO search_text_fts (rowid, text, title) VALUES (last_insert_rowid(), ?, ?)', [
    toIndexText(text),
    title,
  ])
}

export function insertEmbeddings(tx: SqlExecutor, embeddings: readonly IndexEmbedding[]): AddedVector[] {
  return embeddings.flatMap(({ embeddingTextHash, vector }) => {
    const { changes } = tx.execute(
      'INSERT OR IGNORE INTO embedding (embedding_text_hash, vector_blob) VALUES (?, ?)',
      [embeddingTextHash, packVector(vector)],
    )
    if (changes === 0) return []
    const { rows } = tx.execute<{ id: number }>('SELECT last_insert_rowid() AS id')
    const [{ id }] = rows as [{ id: number }]
    const signs = packSigns(vector)
    tx.execute('INSERT INTO embedding_sign VALUES (?, ?)', [id, signs])
    return { id, signs }
  })
}

/** Of these vectors, those that no piece needs any more. */
export function removeUnused(
  tx: SqlExecutor,
  hashes: readonly string[],
  awaited: ReadonlySet<string>,
): number[] {
  const unneeded = hashes.filter((hash) => !awaited.has(hash))
  if (unneeded.length === 0) return []
  const { rows } = tx.execute<{ id: number }>(
    `DELETE FROM embedding WHERE embedding_text_hash IN (SELECT value FROM json_each(?))
      AND NOT EXISTS (SELECT 1 FROM search_text body WHERE body.embedding_text_hash = embedding.embedding_text_hash)
      RETURNING embedding_id AS id`,
    [JSON.stringify(unneeded)],
  )
  return rows.map(({ id }) => id)
}

/** Questions name documents, too. */
export const titleOf = (relativePath: string): string =>
  relativePath.slice(relativePath.lastIndexOf('/') + 1).replace(/\.\w+$/, '')
