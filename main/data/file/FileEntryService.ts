import type { CursorPage } from '@shared/data/api/define'
import { DataApiErrorFactory } from '@shared/data/api/errors'
import {
  ContentHashSchema,
  type CreateFileEntryRow,
  CreateFileEntryRowSchema,
  type FileEntry,
  FileEntrySchema,
  type FileEntrySortKey,
  type FileEntryStats,
  FILE_TYPE,
  type FileType,
  getExtensionsOfType,
  InternalEntrySchema,
  knownExtensions,
  SafeNameSchema,
} from '@shared/data/file'
import { and, count, eq, gt, inArray, isNotNull, isNull, lt, notInArray, type SQL, sql } from 'drizzle-orm'
import type { z } from 'zod'

import { loggerService } from '../../core/logger'
import { announceTogether } from '../api/changeNotices'
import { applicationDatabase, type DataSource, orderOfNames, prepareOnce } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { cutPage, encodeCursor, keysetOrdering, parseCursor, parseNumberKey } from '../db/keysetCursor'
import { appStateTable, fileEntryTable } from '../db/schema'
import { registerDataService } from '../registry'
import { persistentRefAbsenceConditions } from './FileRefService'

const logger = loggerService.withContext('DataApi:FileEntryService')

/**
 * The catalogue of all files that the application keeps a record of. It touches no disk: the file store writes the
 * bytes and drives this service.
 */
export class FileEntryService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  withWriteTx<T>(work: (tx: Tx) => T): T {
    return this.database.withWriteTx(work)
  }

  // ---- reading ----------------------------------------------------------------------------------------

  getById(id: string): FileEntry {
    return rowToEntry(getRow(this.database.getDb(), id))
  }

  findById(id: string): FileEntry | null {
    return this.findByIdTx(this.database.getDb(), id)
  }

  findByIdTx(tx: DbOrTx, id: string): FileEntry | null {
    const row = queries(tx).byId.get({ id })
    return row ? rowToEntry(row) : null
  }

  /** Takes a canonical path, letter by letter. */
  findByExternalPath(externalPath: string): FileEntry | null {
    const row = queries(this.database.getDb()).byPath.get({ externalPath })
    return row ? rowToEntry(row) : null
  }

  /** Entries that name the same file where the file system doesn't tell letter cases apart. */
  findCaseInsensitivePeers(externalPath: string): FileEntry[] {
    return rowsToEntries(queries(this.database.getDb()).peers.all({ externalPath }))
  }

  findInternalByContentHash(contentHash: string): FileEntry[] {
    return rowsToEntries(queries(this.database.getDb()).byContentHash.all({ contentHash }))
  }

  findMany(query: FindFileEntries = {}): FileEntry[] {
    return this.findManyTx(this.database.getDb(), query)
  }

  /** Oldest first. */
  findManyTx(tx: DbOrTx, { limit = -1, offset = 0, ...filter }: FindFileEntries = {}): FileEntry[] {
    const { createdAt, id } = fileEntryTable
    const rows = tx.select().from(fileEntryTable).where(isWanted(filter)).orderBy(createdAt, id)
    return rowsToEntries(rows.limit(limit).offset(offset).all())
  }

  /** `total` counts all that match, on whatever page. */
  listCursor(query: ListFileEntries = {}): CursorPage<FileEntry> & { total: number } {
    const { sortBy = DEFAULT_LIST_SORT_BY, sortOrder = DEFAULT_LIST_SORT_ORDER, cursor, limit = 50 } = query
    const db = this.database.getDb()
    const { key, parse } =
      sortBy === 'name' ? { key: orderOfNames(db, name), parse: String } : SORT_KEYS[sortBy]
    const ordering = keysetOrdering(key, fileEntryTable.id, { major: sortOrder, tie: sortOrder })
    const after = parseCursor<string | number>(cursor, parse)
    const rows = db
      .select({ row: fileEntryTable, key: sql<string | number>`${key}` })
      .from(fileEntryTable)
      .where(and(isWanted(query), after ? ordering.where(after) : undefined))
      .orderBy(...ordering.orderBy)
      .limit(limit + 1)
      .all()
    const { page, last } = cutPage(rows, limit)
    return {
      items: rowsToEntries(page.map(({ row }) => row)),
      total: db.select({ total: count() }).from(fileEntryTable).where(isWanted(query)).get()!.total,
      ...(last && { nextCursor: encodeCursor(last.key, last.row.id) }),
    }
  }

  getStats(): FileEntryStats {
    const { extCounts, trashTotal } = queries(this.database.getDb())
    const counts = extCounts.all()
    return {
      activeTotal: counts.reduce((sum, group) => sum + group.count, 0),
      trashTotal: trashTotal.get()!.count,
      extCounts: counts,
    }
  }

  // ---- clean-up ---------------------------------------------------------------------------------------

  /** Files that the user keeps although nothing uses them. */
  findManualUnreferenced({ origin }: Pick<FileFilter, 'origin'> = {}): FileEntry[] {
    return this.findUnreferenced(and(isWanted({ origin }), eq(fileEntryTable.cleanupPolicy, 'manual')))
  }

  /** A new file has the time of grace to be used: the message that it is meant for may not have been sent yet. */
  findCleanupCandidates({ graceMs, limit }: { graceMs: number; limit: number }): FileEntry[] {
    const { cleanupPolicy, createdAt } = fileEntryTable
    return this.findUnreferenced(
      and(eq(cleanupPolicy, 'delete_when_unreferenced'), lt(createdAt, Date.now() - graceMs)),
      limit,
    )
  }

  private findUnreferenced(where: SQL | undefined, limit = -1): FileEntry[] {
    const { createdAt, id } = fileEntryTable
    return rowsToEntries(
      this.database
        .getDb()
        .select()
        .from(fileEntryTable)
        .where(and(where, ...persistentRefAbsenceConditions()))
        .orderBy(createdAt, id)
        .limit(limit)
        .all(),
    )
  }

  // ---- writing ----------------------------------------------------------------------------------------

  create(values: CreateFileEntryRow): FileEntry {
    return this.withWriteTx((tx) => this.createTx(tx, values))
  }

  createTx(tx: Tx, values: CreateFileEntryRow): FileEntry {
    const row = tx.insert(fileEntryTable).values(CreateFileEntryRowSchema.parse(values)).returning().get()
    announce(row.id)
    return rowToEntry(row)
  }

  update(id: string, values: UpdateFileEntry): FileEntry {
    return this.withWriteTx((tx) => this.updateTx(tx, id, values))
  }

  updateTx(tx: Tx, id: string, { deletedAt, ...values }: UpdateFileEntry): FileEntry {
    const changes = UpdateSchema.parse(values)
    const isDemoted = changes.cleanupPolicy === 'delete_when_unreferenced'
    if (getRow(tx, id).cleanupPolicy === 'manual' && isDemoted) {
      throw DataApiErrorFactory.invalidOperation(
        'update FileEntry',
        `cleanupPolicy cannot be demoted from 'manual' to 'delete_when_unreferenced' (${id})`,
      )
    }
    return writeEntryTx(tx, id, { ...changes, deletedAt })
  }

  setExternalPathAndName(id: string, externalPath: string, name: string): FileEntry {
    return this.withWriteTx((tx) => this.setExternalPathAndNameTx(tx, id, externalPath, name))
  }

  /** After the file has been moved on the disk. */
  setExternalPathAndNameTx(tx: Tx, id: string, externalPath: string, name: string): FileEntry {
    if (externalPath.includes('\0')) {
      throw new Error('setExternalPathAndNameTx: externalPath contains a null byte')
    }
    return writeEntryTx(tx, id, { externalPath, name: SafeNameSchema.parse(name) })
  }

  deleteTx(tx: Tx, id: string): void {
    const { changes } = tx.delete(fileEntryTable).where(eq(fileEntryTable.id, id)).run()
    if (changes === 0) throw DataApiErrorFactory.notFound('FileEntry', id)
    announce(id)
  }

  // ---- new bytes of an internal entry -----------------------------------------------------------------

  /** From here until the bytes are in place the entry has no hash, by which it is found again after a crash. */
  beginInternalContentCommit(id: string, commitAt: number): ContentCommitSnapshot {
    return this.withWriteTx((tx) => {
      const row = queries(tx).byId.get({ id })
      if (row?.origin !== 'internal' || row.size === null) {
        throw DataApiErrorFactory.notFound('InternalFileEntry', id)
      }
      const contentHash = ContentHashSchema.nullable().parse(row.contentHash)
      tx.update(fileEntryTable)
        .set({ contentHash: null, updatedAt: commitAt })
        .where(eq(fileEntryTable.id, id))
        .run()
      return { size: row.size, contentHash, updatedAt: row.updatedAt, commitAt }
    })
  }

  /** False when the entry is gone or somebody else has settled it. */
  completeInternalContentCommit(id: string, content: FileContent): boolean {
    return this.settleContent(id, ContentSchema.parse(content))
  }

  /** The bytes are the old ones still. A change of the entry that came in between keeps its time. */
  restoreInternalContentAfterFailedCommit(id: string, snapshot: ContentCommitSnapshot): boolean {
    const { size, contentHash, updatedAt, commitAt } = snapshot
    const time = fileEntryTable.updatedAt
    return this.settleContent(id, {
      size,
      contentHash,
      updatedAt: sql`case ${time} when ${commitAt} then ${updatedAt} else ${time} end`,
    })
  }

  /** Once for each generation: how many hashes are to be looked up anew. */
  forgetHashesOfOlderGeneration(): number | undefined {
    return this.withWriteTx((tx) => {
      const { key } = appStateTable
      const marker = tx.select().from(appStateTable).where(eq(key, HASH_GENERATION_KEY)).get()
      if (marker?.value.version === HASH_GENERATION) return undefined
      const unchanged = { updatedAt: sql`${fileEntryTable.updatedAt}` }
      const { changes } = tx
        .update(fileEntryTable)
        .set({ contentHash: null, ...unchanged })
        .where(and(isInternal, isNotNull(fileEntryTable.contentHash)))
        .run()
      const value = { version: HASH_GENERATION }
      const description = 'Version of trusted FileManager bytes-derived metadata'
      tx.insert(appStateTable)
        .values({ key: HASH_GENERATION_KEY, value, description })
        .onConflictDoUpdate({ target: key, set: { value, description, updatedAt: Date.now() } })
        .run()
      return changes
    })
  }

  countInternalMissingContentHash(): number {
    return queries(this.database.getDb()).missingHashes.get()!.count
  }

  /** By id, so that the next call can go on after the last one. */
  findInternalMissingContentHash(afterId: string | null, limit: number): FileEntry[] {
    return this.database
      .getDb()
      .select()
      .from(fileEntryTable)
      .where(and(lacksHash, afterId === null ? undefined : gt(fileEntryTable.id, afterId)))
      .orderBy(fileEntryTable.id)
      .limit(limit)
      .all()
      .map(rowToEntry)
  }

  /** True when the entry still lacked them. */
  repairInternalContentMetadataIfUnknown(id: string, content: FileContent): boolean {
    return this.settleContent(id, ContentSchema.parse(content))
  }

  private settleContent(
    id: string,
    values: { size: number; contentHash: string | null; updatedAt?: SQL },
  ): boolean {
    const { changes } = this.database
      .getDb()
      .update(fileEntryTable)
      .set({ updatedAt: sql`${fileEntryTable.updatedAt}`, ...values })
      .where(and(lacksHash, eq(fileEntryTable.id, id)))
      .run()
    if (changes > 0) announce(id)
    return changes > 0
  }
}

export const fileEntryService = new FileEntryService()
registerDataService('FileEntryService', fileEntryService)

interface FileFilter {
  origin?: FileEntry['origin']
  /** True: only what lies in the trash; else only the others. */
  inTrash?: boolean
  type?: FileType
}

interface FindFileEntries extends FileFilter {
  limit?: number
  offset?: number
}

interface ListFileEntries extends FileFilter {
  sortBy?: FileEntrySortKey
  sortOrder?: 'asc' | 'desc'
  cursor?: string
  limit?: number
}

/** What an entry was before its bytes were replaced. */
interface ContentCommitSnapshot {
  size: number
  contentHash: string | null
  updatedAt: number
  commitAt: number
}

const UpdateSchema = InternalEntrySchema.pick({ name: true, ext: true, cleanupPolicy: true }).partial()
/** A time in `deletedAt` moves the entry to the trash, null brings it back. */
type UpdateFileEntry = z.input<typeof UpdateSchema> & { deletedAt?: number | null }

const ContentSchema = InternalEntrySchema.pick({ size: true }).extend({ contentHash: ContentHashSchema })
type FileContent = z.input<typeof ContentSchema>

const HASH_GENERATION_KEY = 'file_content_metadata_generation'
/** A higher number makes every installation hash its files anew. */
const HASH_GENERATION = 1

const DEFAULT_LIST_SORT_BY: FileEntrySortKey = 'createdAt'
const DEFAULT_LIST_SORT_ORDER = 'desc'

/** External files come as the smallest … */
const FILE_ENTRY_SIZE_NULL_SORT_VALUE = -1
/** … and those without extension come first. Not empty: a cursor with an empty key is the first page again. */
const FILE_ENTRY_EXT_NULL_SORT_VALUE = ' '

const { name, ext, size, createdAt, updatedAt } = fileEntryTable
const SORT_KEYS = {
  ext: { key: sql`coalesce(${ext}, ${FILE_ENTRY_EXT_NULL_SORT_VALUE})`, parse: String },
  size: { key: sql`coalesce(${size}, ${FILE_ENTRY_SIZE_NULL_SORT_VALUE})`, parse: parseNumberKey },
  createdAt: { key: createdAt, parse: parseNumberKey },
  updatedAt: { key: updatedAt, parse: parseNumberKey },
}

const isLive = isNull(fileEntryTable.deletedAt)
const isTrashed = isNotNull(fileEntryTable.deletedAt)
const isInternal = eq(fileEntryTable.origin, 'internal')
const lacksHash = and(isInternal, isNull(fileEntryTable.contentHash))

const isWanted = ({ origin, inTrash, type }: FileFilter) =>
  and(inTrash ? isTrashed : isLive, origin && eq(fileEntryTable.origin, origin), type && isOfType(type))

function isOfType(type: FileType): SQL {
  const extension = sql`lower(coalesce(${fileEntryTable.ext}, ''))`
  return type === FILE_TYPE.OTHER
    ? notInArray(extension, [...knownExtensions])
    : inArray(extension, getExtensionsOfType(type))
}

const queries = prepareOnce((db) => {
  const { placeholder } = sql
  const entries = () => db.select().from(fileEntryTable).$dynamic()
  const { id, externalPath, contentHash } = fileEntryTable
  const countWhere = (where: SQL | undefined) =>
    db.select({ count: count() }).from(fileEntryTable).where(where).prepare()
  return {
    byId: entries()
      .where(eq(id, placeholder('id')))
      .prepare(),
    byPath: entries()
      .where(eq(externalPath, placeholder('externalPath')))
      .prepare(),
    peers: entries()
      .where(sql`lower(${externalPath}) = lower(${placeholder('externalPath')})`)
      .orderBy(createdAt, id)
      .prepare(),
    byContentHash: entries()
      .where(and(isInternal, isLive, eq(contentHash, placeholder('contentHash'))))
      .orderBy(createdAt, id)
      .prepare(),
    extCounts: db.select({ ext, count: count() }).from(fileEntryTable).where(isLive).groupBy(ext).prepare(),
    trashTotal: countWhere(isTrashed),
    missingHashes: countWhere(lacksHash),
  }
})

type FileEntryRow = typeof fileEntryTable.$inferSelect

function getRow(db: DbOrTx, id: string): FileEntryRow {
  const row = queries(db).byId.get({ id })
  if (!row) throw DataApiErrorFactory.notFound('FileEntry', id)
  return row
}

function writeEntryTx(tx: Tx, id: string, changes: Partial<FileEntryRow>): FileEntry {
  const row = tx
    .update(fileEntryTable)
    .set({ ...changes, updatedAt: Date.now() })
    .where(eq(fileEntryTable.id, id))
    .returning()
    .get()
  if (!row) throw DataApiErrorFactory.notFound('FileEntry', id)
  announce(id)
  return rowToEntry(row)
}

const rowToEntry = (row: FileEntryRow): FileEntry => FileEntrySchema.parse(nullDeletionLeftOut(row))

/** One damaged row must not cost the list. */
function rowsToEntries(rows: FileEntryRow[]): FileEntry[] {
  return rows.flatMap((row) => {
    const { data, error } = FileEntrySchema.safeParse(nullDeletionLeftOut(row))
    if (data) return data
    logger.warn('Left out a file entry that is not valid', { id: row.id, issues: error.issues })
    return []
  })
}

const nullDeletionLeftOut = (row: FileEntryRow) => ({ ...row, deletedAt: row.deletedAt ?? undefined })

const announce = (id: string): void =>
  announceTogether(['/files/entries', '/files/entries/stats', '/files/entries/:id'], [id])
