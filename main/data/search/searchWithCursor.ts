import type { CursorPage } from '@shared/data/api/define'
import { DataApiErrorFactory } from '@shared/data/api/errors'
import { splitKeywordsToTerms } from '@shared/data/search'
import { and, desc, getTableName, type SQL, sql } from 'drizzle-orm'
import { setImmediate } from 'node:timers/promises'

import { loggerService } from '../../core/logger'
import { idList, isOneOf } from '../db/dataSource'
import type { Db } from '../db/DbService'
import { encodeCursor, parseCursor, parseNumberKey } from '../db/keysetCursor'
import type { agentSessionMessageTable, messageTable } from '../db/schema'
import { mayHoldAll, mayHoldShort, splitForIndex, toIndexQuery } from './conditions'
import { buildSnippet, holdsAll, toPattern } from './snippet'

const logger = loggerService.withContext('DataApi:MessageSearch')

const DEFAULT_FTS_SEARCH_LIMIT = 50
/** How many messages one page looks through at most. */
const FTS_SEARCH_MAX_CANDIDATES = 250_000
/** So many of the newest messages fill a page with any common word. */
const READ_AT_FIRST = 2000

export interface SearchedMessage {
  id: string
  createdAt: number
  searchableText: string
}

type MessageTable = typeof messageTable | typeof agentSessionMessageTable

/** A table of messages with a full-text index, and what a hit shows of them. */
export interface MessageSource<Row extends SearchedMessage, Hit> {
  table: MessageTable
  /** Narrows the search, for example to one topic. */
  scope?: SQL
  /** Reads those that may be found and meet the condition, newest first: by time, then by id. */
  prepare(db: Db, condition: SQL | undefined): { all(values?: Record<string, unknown>): Row[] }
  toHit(row: Row, snippet: string): Hit
}

export interface MessageSearch {
  q: string
  limit?: number
  cursor?: string
  /** ISO 8601. */
  createdAtFrom?: string
  maxCandidates?: number
}

/**
 * Finds the messages that hold all terms, newest first, over all pages each exactly once. Whatever takes long
 * runs in slices, so that nothing else has to wait.
 */
export async function searchWithCursor<Row extends SearchedMessage, Hit>(
  db: Db,
  source: MessageSource<Row, Hit>,
  search: MessageSearch,
): Promise<CursorPage<Hit>> {
  const { q, limit = DEFAULT_FTS_SEARCH_LIMIT, maxCandidates = FTS_SEARCH_MAX_CANDIDATES } = search
  const terms = splitKeywordsToTerms(q)
  if (terms.length === 0) return { items: [] }
  const patterns = terms.map(toPattern)
  const range: Range = {
    before: search.cursor === undefined ? undefined : decodeCursor(search.cursor),
    from: search.createdAtFrom === undefined ? 0 : Date.parse(search.createdAtFrom),
  }

  const found: Row[] = []
  let scannedCandidates = 0
  let last: Place | undefined
  for await (const candidates of readCandidates(db, source, terms, range)) {
    for (const row of candidates.rows) {
      if (found.length > limit) break
      if (holdsAll(row.searchableText, patterns)) found.push(row)
    }
    if (found.length > limit) break
    scannedCandidates += candidates.count
    if (scannedCandidates >= maxCandidates) {
      logger.warn('FTS search candidate scan limit reached', {
        scannedCandidates,
        limit,
        maxCandidates,
        termCount: terms.length,
      })
      last = candidates.end
      break
    }
  }
  const page = found.slice(0, limit)
  if (found.length > limit) last = page.at(-1)
  return {
    items: page.map((row) => source.toHit(row, buildSnippet(row.searchableText, patterns))),
    ...(last && { nextCursor: encodeCursor(last.createdAt, last.id) }),
  }
}

// ---- candidates ---------------------------------------------------------------------------------------

/** Messages are sorted by time, then by id. */
interface Place {
  createdAt: number
  id: string
}

interface Range {
  /** Undefined: from the newest on. */
  before: Place | undefined
  from: number
}

interface Candidates<Row> {
  rows: Row[]
  /** How many messages were looked at for them. */
  count: number
  /** The oldest of those; undefined when none is left. */
  end: Place | undefined
}

/** The newest messages one after another, then those of all others that match. */
async function* readCandidates<Row extends SearchedMessage>(
  db: Db,
  source: MessageSource<Row, unknown>,
  terms: readonly string[],
  range: Range,
): AsyncGenerator<Candidates<Row>> {
  let count = 0
  let before = range.before
  for await (const candidates of readThrough(db, source, terms, range)) {
    yield candidates
    count += candidates.count
    before = candidates.end
    if (!before) return
    // A single conversation is soon read to its end.
    if (count >= READ_AT_FIRST && !source.scope) break
  }
  // By id: what the index gets meanwhile is found twice.
  const matches = new Map<string, Place>()
  for await (const batch of findAll(db, source.table, terms)) {
    for (const match of batch) {
      if (match.createdAt >= range.from && newestFirst(before!, match) < 0) matches.set(match.id, match)
    }
  }
  yield* readMatches(db, source, [...matches.values()].sort(newestFirst))
}

async function* readThrough<Row extends SearchedMessage>(
  db: Db,
  { table, scope, prepare }: MessageSource<Row, unknown>,
  terms: readonly string[],
  { before, from }: Range,
): AsyncGenerator<Candidates<Row>> {
  const place = sql`(${table.createdAt}, ${table.id})`
  const isInSlice = and(
    sql`${place} < (${sql.placeholder('beforeTime')}, ${sql.placeholder('beforeId')})`,
    sql`${place} >= (${sql.placeholder('fromTime')}, ${sql.placeholder('fromId')})`,
    scope,
  )
  const reader = prepare(db, and(isInSlice, mayHoldAll(db, table.searchableText, terms)))
  const boundary = db
    .select({ createdAt: table.createdAt, id: table.id })
    .from(table)
    .where(isInSlice)
    .orderBy(desc(table.createdAt), desc(table.id))
    .limit(1)
    .offset(sql.placeholder('offset'))
    .prepare()
  const slices = new Slices()
  let end = before
  do {
    const count = await slices.next()
    const start = { beforeTime: end?.createdAt ?? Number.MAX_SAFE_INTEGER, beforeId: end?.id ?? '' }
    end = boundary.get({ ...start, fromTime: from, fromId: '', offset: count - 1 })
    const rows = reader.all({ ...start, fromTime: end?.createdAt ?? from, fromId: end?.id ?? '' })
    yield { rows, count, end }
  } while (end)
}

async function* readMatches<Row extends SearchedMessage>(
  db: Db,
  { table, prepare }: MessageSource<Row, unknown>,
  matches: readonly Place[],
): AsyncGenerator<Candidates<Row>> {
  const reader = prepare(db, isOneOf(table.id, sql.placeholder('ids')))
  const slices = new Slices()
  for (let start = 0, count = 0; start < matches.length; start += count) {
    count = await slices.next()
    const places = matches.slice(start, start + count)
    const rows = reader.all({ ids: idList(places.map((place) => place.id)) })
    yield { rows, count: places.length, end: start + count < matches.length ? places.at(-1) : undefined }
  }
}

/** In no order: neither the index nor the table is sorted by time. */
async function* findAll(db: Db, table: MessageTable, terms: readonly string[]): AsyncGenerator<Place[]> {
  const read = (rows: SQL) =>
    db.all<Place>(
      sql`select ${table.id} as id, ${table.createdAt} as "createdAt" from ${table} where ${rows}`,
    )
  const slices = new Slices()
  const index = `${getTableName(table)}_fts`
  const { phrases, others } = splitForIndex(db, index, terms)
  if (phrases.length > 0) {
    const isWaiting = sql`${table.ftsRowid} in (select fts_rowid from ${sql.identifier(`${index}_waiting`)})`
    yield read(and(isWaiting, mayHoldAll(db, table.searchableText, terms))!)
    if (phrases.some((alternatives) => alternatives.length === 0)) return
    let after = 0
    let count: number
    let rows: { rowid: number }[]
    do {
      count = await slices.next()
      rows = db.all(sql`
        select rowid from ${sql.identifier(index)}
        where ${sql.identifier(index)} match ${toIndexQuery(phrases)} and rowid > ${after}
        order by rowid limit ${count}`)
      const ids = JSON.stringify(rows.map((row) => row.rowid))
      const isMatch = sql`${table.ftsRowid} in (select value from json_each(${ids}))`
      yield read(and(isMatch, mayHoldAll(db, table.searchableText, others))!)
      after = rows.at(-1)?.rowid ?? after
    } while (rows.length === count)
    return
  }
  let after = 0
  const { last } = db.get<{ last: number }>(sql`select max(rowid) as last from ${table}`)
  while (after < last) {
    const isInSlice = sql`rowid > ${after} and rowid <= ${(after += await slices.next())}`
    yield read(and(isInSlice, mayHoldShort(table.searchableText, terms))!)
  }
}

const newestFirst = (a: Place, b: Place): number =>
  b.createdAt - a.createdAt || (a.id === b.id ? 0 : a.id < b.id ? 1 : -1)

const SLICE_MS = 6

/** Says how many messages to take next, so that each slice holds up the thread for a fraction of a frame. */
class Slices {
  private size = 100
  private startedAt: number | undefined

  async next(): Promise<number> {
    if (this.startedAt !== undefined) {
      const factor = SLICE_MS / (performance.now() - this.startedAt)
      this.size = Math.ceil(this.size * Math.min(factor, 4))
    }
    await setImmediate()
    this.startedAt = performance.now()
    return this.size
  }
}

function decodeCursor(cursor: string): Place {
  const place = parseCursor(cursor, parseNumberKey)
  if (!place) throw DataApiErrorFactory.validation({ cursor: ['is no cursor of this search'] })
  return { createdAt: place.key, id: place.id }
}
