import { setImmediate as nextTurn } from 'node:timers/promises'

import { type BetterSqlite3Driver, openBetterSqlite3IndexDriver, type SqlExecutor } from './driver.ts'
import {
  type AddedVector,
  hashEmbeddingText,
  type IndexEmbedding,
  insertEmbeddings,
  insertUnit,
  removeMaterial,
  removeUnused,
  titleOf,
} from './materialRows.ts'
import { fuseWithRrf } from './rankFusion.ts'
import {
  createIndexSchema,
  ensureIndexMeta,
  INDEX_SCHEMA_VERSION,
  readIndexSchemaVersion,
  resetIndexSchema,
} from './schema.ts'
import { packSigns, SignTable, similarityOf, type Vector } from './vectors.ts'
import {
  extractFtsTokens,
  extractMatchTerms,
  foldMarks,
  measureTones,
  type QueryTerm,
  toFtsLikePattern,
  toFtsMatchQuery,
  toIndexText,
} from './words.ts'

/**
 * The index of one base: the words and vectors of every piece of its documents. All of it is synchronous and belongs
 * into a thread of its own; `KnowledgeVectorStoreService` has that.
 */

interface RebuildMaterialInput {
  material: { relativePath: string }
  content: { text: string }
  units: { unitType: 'chunk'; unitIndex: number; charStart: number; charEnd: number }[]
  usesEmbeddings: boolean
  /** Only those that the index doesn't have yet. */
  embeddings: IndexEmbedding[]
}

interface IndexSearch {
  /** Anything else joins both. */
  mode: 'bm25' | 'vector' | 'hybrid'
  queryText: string
  queryEmbedding?: Vector
  topK: number
  /** The weight of the vectors beside the words; default: half. */
  alpha?: number
}

export interface IndexMatch {
  unitId: number
  materialId: string
  unitIndex: number
  charStart: number
  charEnd: number
  text: string
  /** Higher is better; what it measures depends on the mode. */
  score: number
  /** How well it answers, at most 1: how near its vector is, or how much of the question the best match holds. */
  similarity?: number
}

interface IndexUnit {
  unitId: number
  materialId: string
  unitType: string
  unitIndex: number
  title: string | null
  charStart: number
  charEnd: number
  text: string
}

export function createKnowledgeIndexStoreAtPath(
  file: string,
  {
    baseId,
    afterOpen,
    onReset,
  }: {
    baseId: string
    afterOpen?: (store: KnowledgeIndexStore) => void
    /** The file was of another version, and is empty now. */
    onReset?: (storedVersion: number, expectedVersion: number) => void
  },
): KnowledgeIndexStore {
  const driver = openBetterSqlite3IndexDriver(file)
  try {
    const version = readIndexSchemaVersion(driver)
    if (version === null || version === INDEX_SCHEMA_VERSION) createIndexSchema(driver)
    else {
      onReset?.(version, INDEX_SCHEMA_VERSION)
      resetIndexSchema(driver)
    }
    ensureIndexMeta(driver, { baseId })
    const store = new KnowledgeIndexStore(driver)
    afterOpen?.(store)
    return store
  } catch (error) {
    driver.close()
    throw error
  }
}

const DELETE_YIELD_BUDGET_MS = 20
/** In a large index, words that stand in more of the pieces than this say nothing, and take the most time. */
const COMMON_SHARE = 0.2
const LARGE_INDEX = 2000
/** So many of the longer words that hold one are asked for. */
const MAX_COMPOUNDS = 30
/** So many vectors are compared one by one with the question, at least. */
const CLOSE_LOOK = 1000

const MATCH = `unit.unit_id AS unitId, unit.material_id AS materialId, unit.unit_index AS unitIndex,
  unit.char_start AS charStart, unit.char_end AS charEnd, body.text`
const BODY = `body.target_type = 'search_unit' AND body.kind = 'body'`
/** So many times as many are looked at, whether they have the words with their tones. */
const CANDIDATES = 3
const COUNT_PIECES = 'SELECT count(*) AS count FROM search_text'
const IS_HELD = `SELECT count(*) AS count FROM search_text_fts WHERE search_text_fts MATCH ?
  AND rowid = (SELECT body.fts_rowid FROM search_text body WHERE ${BODY} AND body.target_id = ?)`
const JOIN_UNIT = `JOIN search_unit unit ON unit.unit_id = body.target_id`

export class KnowledgeIndexStore {
  private readonly driver: BetterSqlite3Driver
  /** Read with the first question that needs it. */
  private signs: SignTable | undefined
  /** Vectors whose pieces are about to come, or to come back. */
  private readonly awaited = new Set<string>()

  constructor(driver: BetterSqlite3Driver) {
    this.driver = driver
  }

  // ---- writing ----------------------------------------------------------------------------------------

  /** Takes the place of everything that the index holds of the material. */
  rebuildMaterial(
    materialId: string,
    { material, content, units, usesEmbeddings, embeddings }: RebuildMaterialInput,
  ): void {
    const pieces = units.map((unit) => {
      const text = content.text.slice(unit.charStart, unit.charEnd)
      return { ...unit, text, hash: hashEmbeddingText(text) }
    })
    const contentHash = hashEmbeddingText(content.text)
    const title = toIndexText(titleOf(material.relativePath))
    const [added, removed] = this.driver.transaction((tx) => {
      const stale = tx.execute<{ id: string }>(
        'SELECT material_id AS id FROM material WHERE relative_path = ? AND material_id <> ?',
        [material.relativePath, materialId],
      )
      const old = [materialId, ...stale.rows.map(({ id }) => id)].flatMap((id) => removeMaterial(tx, id))
      tx.execute('INSERT OR IGNORE INTO content VALUES (?, ?)', [contentHash, content.text])
      tx.execute('INSERT INTO material VALUES (?, ?, ?)', [materialId, material.relativePath, contentHash])
      for (const piece of pieces) insertUnit(tx, materialId, contentHash, title, piece)
      const added = insertEmbeddings(tx, embeddings)
      if (usesEmbeddings) {
        this.assertEmbeddingCoverage(
          tx,
          materialId,
          pieces.map(({ hash }) => hash),
        )
      }
      return [added, removeUnused(tx, old, this.awaited)]
    })
    for (const { hash } of pieces) this.awaited.delete(hash)
    this.follow(added, removed)
  }

  /** Ahead of the pieces that they belong to: what is here once needn't be paid for again, whatever happens. */
  addEmbeddings(embeddings: readonly IndexEmbedding[]): void {
    for (const { embeddingTextHash } of embeddings) this.awaited.add(embeddingTextHash)
    this.follow(
      this.driver.transaction((tx) => insertEmbeddings(tx, embeddings)),
      [],
    )
  }

  /**
   * One after another, with pauses for others who want to know something. With `keepVectors` those stay for texts that
   * are about to come back.
   */
  async deleteMaterials(materialIds: readonly string[], { keepVectors = false } = {}): Promise<void> {
    const ids = new Set(materialIds)
    if (ids.size === 0) return
    let lastPause = performance.now()
    for (const id of ids) {
      const hashes = this.driver.transaction((tx) => removeMaterial(tx, id))
      if (keepVectors) for (const hash of hashes) this.awaited.add(hash)
      if (performance.now() - lastPause < DELETE_YIELD_BUDGET_MS) continue
      await nextTurn()
      lastPause = performance.now()
    }
    this.follow(
      [],
      this.driver.transaction((tx) => this.collectIndexGarbage(tx)),
    )
  }

  /** Answers the ids of the vectors that are gone. */
  collectIndexGarbage(tx: SqlExecutor): number[] {
    const { rows } = tx.execute<{ hash: string }>(
      `SELECT embedding_text_hash AS hash FROM embedding
        WHERE embedding_text_hash NOT IN (SELECT embedding_text_hash FROM search_text)`,
    )
    const removed = removeUnused(
      tx,
      rows.map(({ hash }) => hash),
      this.awaited,
    )
    tx.execute(
      `DELETE FROM content WHERE content_hash NOT IN (SELECT current_content_hash FROM material)
        AND content_hash NOT IN (SELECT content_hash FROM search_unit)`,
    )
    return removed
  }

  assertEmbeddingCoverage(tx: SqlExecutor, materialId: string, hashes: readonly string[]): void {
    const known = this.listExistingEmbeddingHashes(hashes, tx)
    const missing = hashes.filter((hash) => !known.has(hash))
    if (missing.length === 0) return
    throw new Error(
      `Knowledge index rebuild for material ${materialId} left ${missing.length} unit embedding hash(es) without a vector (first: ${missing[0]})`,
    )
  }

  reclaimSpace(): { vacuumed: boolean; reclaimedBytes: number } {
    return this.driver.reclaim(["INSERT INTO search_text_fts (search_text_fts) VALUES ('optimize')"])
  }

  checkpoint(): void {
    this.driver.checkpoint()
  }

  // ---- reading ----------------------------------------------------------------------------------------

  listExistingEmbeddingHashes(hashes: readonly string[], executor: SqlExecutor = this.driver): Set<string> {
    const { rows } = executor.execute<{ hash: string }>(
      `SELECT embedding_text_hash AS hash FROM embedding
        WHERE embedding_text_hash IN (SELECT value FROM json_each(?))`,
      [JSON.stringify(hashes)],
    )
    return new Set(rows.map(({ hash }) => hash))
  }

  listMaterialUnits(materialId: string, { offset = 0, limit = -1 } = {}): IndexUnit[] {
    const { rows } = this.driver.execute<Omit<IndexUnit, 'text'> & { text: string | null }>(
      `SELECT ${MATCH}, unit.unit_type AS unitType, unit.title FROM search_unit unit
        LEFT JOIN search_text body ON ${BODY} AND body.target_id = unit.unit_id
        WHERE unit.material_id = ? ORDER BY unit.unit_index LIMIT ? OFFSET ?`,
      [materialId, limit, offset],
    )
    return rows.map(({ text, ...unit }) => {
      if (text !== null) return { ...unit, text }
      throw new Error(`Knowledge index store is missing the body text for unit ${unit.unitId}`)
    })
  }

  countMaterialUnits(materialId: string): number {
    return this.count('SELECT count(*) AS count FROM search_unit WHERE material_id = ?', [materialId])
  }

  getMaterialByRelativePath(relativePath: string): { materialId: string; relativePath: string } | null {
    const { rows } = this.driver.execute<{ materialId: string; relativePath: string }>(
      'SELECT material_id AS materialId, relative_path AS relativePath FROM material WHERE relative_path = ?',
      [relativePath],
    )
    return rows[0] ?? null
  }

  readMaterialContent(materialId: string): string | null {
    const { rows } = this.driver.execute<{ text: string }>(
      'SELECT text FROM content JOIN material ON current_content_hash = content_hash WHERE material_id = ?',
      [materialId],
    )
    return rows[0]?.text ?? null
  }

  hasAnyMaterial = (): boolean => this.driver.execute('SELECT 1 FROM material LIMIT 1').rows.length > 0

  describeIndexCounts() {
    return {
      materials: this.count('SELECT count(*) AS count FROM material'),
      units: this.count('SELECT count(*) AS count FROM search_unit'),
      embeddings: this.count('SELECT count(*) AS count FROM embedding'),
      unitsMissingEmbedding: this.count(
        `SELECT count(*) AS count FROM search_text
          WHERE embedding_text_hash NOT IN (SELECT embedding_text_hash FROM embedding)`,
      ),
    }
  }

  isClosed = (): boolean => this.driver.isClosed()

  close(): void {
    this.driver.close()
  }

  // ---- searching --------------------------------------------------------------------------------------

  search({ mode, queryText, queryEmbedding, topK, alpha = 0.5 }: IndexSearch): IndexMatch[] {
    const terms = mode === 'vector' ? [] : this.findTerms(queryText)
    if (mode === 'bm25') {
      const [best, ...others] = this.bm25Search(queryText, terms, topK)
      return best ? [{ ...best, similarity: this.measureCoverage(terms, best) }, ...others] : []
    }
    if (!queryEmbedding?.length) throw new Error(`A query embedding is required for '${mode}' search`)
    if (mode === 'vector') return this.vectorSearch(queryEmbedding, topK)
    const prefetch = topK * 5
    const byVector = this.vectorSearch(queryEmbedding, prefetch)
    return fuseWithRrf(byVector, this.bm25Search(queryText, terms, prefetch), alpha, topK)
  }

  /** By the angle between question and piece. */
  vectorSearch(query: Vector, limit: number): IndexMatch[] {
    const ids = this.readSigns().findNearest(packSigns(query), Math.max(CLOSE_LOOK, limit * 8))
    const { rows } = this.driver.execute<{ hash: string; vector: Uint8Array }>(
      `SELECT embedding_text_hash AS hash, vector_blob AS vector FROM embedding
        WHERE embedding_id IN (SELECT value FROM json_each(?))`,
      [JSON.stringify(ids)],
    )
    const nearest = rows
      .map(({ hash, vector }) => ({ hash, score: similarityOf(query, vector) }))
      .filter((found): found is { hash: string; score: number } => found.score !== null)
      .sort((one, other) => other.score - one.score)
    const matches: IndexMatch[] = []
    for (const { hash, score } of nearest) {
      // A text that stands in several documents is found in each.
      const { rows: units } = this.driver.execute<Omit<IndexMatch, 'score'>>(
        `SELECT ${MATCH} FROM search_text body ${JOIN_UNIT} WHERE ${BODY} AND body.embedding_text_hash = ?`,
        [hash],
      )
      matches.push(...units.map((unit) => ({ ...unit, score, similarity: score })))
      if (matches.length >= limit) break
    }
    return matches.slice(0, limit)
  }

  bm25Search(query: string, terms: readonly QueryTerm[], limit: number): IndexMatch[] {
    if (terms.length === 0) return this.bm25LikeSearch(extractFtsTokens(query), limit)
    return this.bm25MatchSearch(toFtsMatchQuery(this.withoutCommonTerms(terms)), limit * CANDIDATES)
      .map((match) => ({ ...match, score: match.score * (0.1 + measureTones(query, match.text) ** 2) }))
      .toSorted((one, other) => other.score - one.score)
      .slice(0, limit)
  }

  bm25MatchSearch(matchQuery: string, limit: number): IndexMatch[] {
    return this.driver.execute<IndexMatch>(
      `SELECT ${MATCH}, -found.score AS score
        FROM (
          SELECT rowid, bm25(search_text_fts, 1.0, 0.5) AS score FROM search_text_fts
          WHERE search_text_fts MATCH ? ORDER BY score LIMIT ?
        ) found
        CROSS JOIN search_text body ON body.fts_rowid = found.rowid ${JOIN_UNIT}
        ORDER BY found.score`,
      [matchQuery, limit],
    ).rows
  }

  /** For what has neither letters nor digits. The shortest piece that holds all of it comes first. */
  bm25LikeSearch(tokens: readonly string[], limit: number): IndexMatch[] {
    if (tokens.length === 0) return []
    const holdsAll = tokens.map(() => String.raw`body.text LIKE ? ESCAPE '\'`).join(' AND ')
    return this.driver.execute<IndexMatch>(
      `SELECT ${MATCH}, -length(body.text) AS score FROM search_text body ${JOIN_UNIT}
        WHERE ${BODY} AND ${holdsAll} ORDER BY length(body.text) LIMIT ?`,
      [...tokens.map(toFtsLikePattern), limit],
    ).rows
  }

  /** The words of a question. One that nothing begins like is looked for inside longer words. */
  private findTerms(query: string): QueryTerm[] {
    const terms = extractMatchTerms(query)
    const unknown = terms.filter((term) => term.beginning && this.countPieces(term, 1) === 0)
    if (unknown.length === 0) return terms
    const parts = unknown.map(({ beginning }) => foldMarks(beginning!))
    // It takes long to read all words of a large index, so this is done for those alone that stand nowhere.
    this.driver.execute(
      'CREATE VIRTUAL TABLE IF NOT EXISTS temp.words USING fts5vocab (main, search_text_fts, row)',
    )
    const { rows } = this.driver.execute<{ term: string }>(
      `SELECT term FROM temp.words WHERE ${parts.map(() => 'instr(term, ?)').join(' OR ')}`,
      parts,
    )
    for (const [index, term] of unknown.entries()) {
      const longer = rows.filter((row) => row.term.includes(parts[index]!))
      term.compounds = longer.slice(0, MAX_COMPOUNDS).map((row) => row.term)
    }
    return terms
  }

  private withoutCommonTerms(terms: readonly QueryTerm[]): readonly QueryTerm[] {
    const pieces = this.count(COUNT_PIECES)
    if (pieces < LARGE_INDEX || terms.length === 1) return terms
    const many = Math.ceil(pieces * COMMON_SHARE)
    const rare = terms.filter((term) => this.countPieces(term, many) < many)
    return rare.length > 0 ? rare : terms
  }

  /** By their rarity: filler words hardly count. The points of BM25 say nothing beside those of another index. */
  private measureCoverage(terms: readonly QueryTerm[], { unitId }: IndexMatch): number {
    const pieces = this.count(COUNT_PIECES)
    let [held, all] = [0, 0]
    for (const term of terms) {
      const found = this.countPieces(term, Math.max(LARGE_INDEX, pieces * COMMON_SHARE))
      const weight = Math.log(1 + (pieces - found + 0.5) / (found + 0.5))
      all += weight
      if (this.count(IS_HELD, [toFtsMatchQuery([term]), unitId]) > 0) held += weight
    }
    return all === 0 ? 1 : held / all
  }

  private countPieces = (term: QueryTerm, atMost: number): number =>
    this.count(
      'SELECT count(*) AS count FROM (SELECT 1 FROM search_text_fts WHERE search_text_fts MATCH ? LIMIT ?)',
      [toFtsMatchQuery([term]), Math.ceil(atMost)],
    )

  private readSigns(): SignTable {
    if (this.signs) return this.signs
    const signs = new SignTable()
    const { rows } = this.driver.execute<{ id: number; signs: Uint8Array }>(
      'SELECT embedding_id AS id, signs FROM embedding_sign',
    )
    for (const row of rows) signs.add(row.id, row.signs)
    return (this.signs = signs)
  }

  private follow(added: readonly AddedVector[], removed: readonly number[]): void {
    for (const id of removed) this.signs?.remove(id)
    for (const { id, signs } of added) this.signs?.add(id, signs)
  }

  private count(sql: string, values: readonly (string | number)[] = []): number {
    return this.driver.execute<{ count: number }>(sql, values).rows[0]!.count
  }
}
