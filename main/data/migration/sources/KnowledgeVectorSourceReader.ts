import { statSync } from 'node:fs'
import path from 'node:path'

import { sanitizeFilename } from '@shared/data/file'

import { type DatabaseCopy, openCopy } from './openCopy'

type DecodedVector =
  | { status: 'decoded'; value: Float32Array }
  | { status: 'missing' }
  | { status: 'unsupported_encoding'; encoding: string }

interface LegacyVectorRow {
  rowid: number
  pageContent: string
  uniqueLoaderId: string
  vector: DecodedVector
}

type LegacyBase =
  | { status: 'ok'; reader: LegacyKnowledgeVectorBaseReader }
  /** "not_embedjs": a database without the table of pieces. */
  | { status: 'invalid_path' | 'missing' | 'directory' | 'not_embedjs' }

const COLUMNS = 'rowid, CAST(pageContent AS TEXT) AS pageContent, uniqueLoaderId, vector'

/** The pieces of the old knowledge bases with their vectors: a database each, named by the base's id. */
export class KnowledgeVectorSourceReader {
  constructor(
    private readonly folder: string,
    /** Where a copy can be read, since reading a database may change what lies beside it. */
    private readonly copies: string,
  ) {}

  /** The caller closes the reader. Fails for a file that is damaged or no database. */
  openBase(baseId: string): LegacyBase {
    const name = sanitizeFilename(baseId, '_')
    if (!baseId || !name) return { status: 'invalid_path' }
    const file = path.join(this.folder, name)
    const stats = statSync(file, { throwIfNoEntry: false })
    if (!stats) return { status: 'missing' }
    if (stats.isDirectory()) return { status: 'directory' }
    const copy = openCopy(file, this.copies)
    try {
      const isKnown = copy.db.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'vectors'")
      if (isKnown.get()) return { status: 'ok', reader: new LegacyKnowledgeVectorBaseReader(copy) }
    } catch (error) {
      copy.close()
      throw error
    }
    copy.close()
    return { status: 'not_embedjs' }
  }
}

export class LegacyKnowledgeVectorBaseReader {
  constructor(private readonly copy: DatabaseCopy) {}

  /** Where each loader has read its pieces: the path of a file, the address of a page. */
  loadLoaderSources(): { uniqueLoaderId: string; source: string }[] {
    const select =
      "SELECT DISTINCT ifnull(uniqueLoaderId, '') AS uniqueLoaderId, ifnull(source, '') AS source"
    return this.copy.db
      .prepare<[], { uniqueLoaderId: string; source: string }>(`${select} FROM vectors`)
      .all()
  }

  /** In the order in which they were written, one at a time. */
  *iterateRows(): Generator<LegacyVectorRow> {
    const rows = this.copy.db.prepare<[], RawRow>(`SELECT ${COLUMNS} FROM vectors ORDER BY rowid`)
    for (const row of rows.iterate()) yield toLegacyVectorRow(row)
  }

  /** In the same order; an id without a row is left out. */
  loadRowsByRowids(rowids: readonly number[]): LegacyVectorRow[] {
    const isWanted = 'rowid IN (SELECT value FROM json_each(?))'
    const select = `SELECT ${COLUMNS} FROM vectors WHERE ${isWanted} ORDER BY rowid`
    return this.copy.db.prepare<[string], RawRow>(select).all(JSON.stringify(rowids)).map(toLegacyVectorRow)
  }

  close(): void {
    this.copy.close()
  }
}

interface RawRow {
  rowid: number
  pageContent: string | null
  uniqueLoaderId: string | null
  vector: unknown
}

const toLegacyVectorRow = ({ rowid, pageContent, uniqueLoaderId, vector }: RawRow): LegacyVectorRow => ({
  rowid,
  pageContent: pageContent ?? '',
  uniqueLoaderId: uniqueLoaderId ?? '',
  vector: deserializeLegacyVector(vector),
})

function deserializeLegacyVector(raw: unknown): DecodedVector {
  if (raw === null) return { status: 'missing' }
  if (!Buffer.isBuffer(raw)) return { status: 'unsupported_encoding', encoding: typeof raw }
  if (raw.length % 4 !== 0) return { status: 'unsupported_encoding', encoding: `${raw.length} bytes` }
  // Copied, since floats must begin at a multiple of four.
  return { status: 'decoded', value: new Float32Array(new Uint8Array(raw).buffer) }
}
