import fs from 'node:fs/promises'
import path from 'node:path'

import { sanitizeFilename } from '@shared/data/file'
import {
  CreateKnowledgeBaseSchema,
  DEFAULT_KNOWLEDGE_BASE_CHUNK_OVERLAP,
  DEFAULT_KNOWLEDGE_BASE_CHUNK_SIZE,
} from '@shared/data/knowledge'
import type { UniqueModelId } from '@shared/data/model'
import { isRecord } from '@shared/utils/isRecord'
import { count } from 'drizzle-orm'
import { v5, v7 } from 'uuid'

import { application } from '../../core/application'
import { t } from '../../core/i18n'
import {
  assistantKnowledgeBaseTable,
  knowledgeBaseTable,
  knowledgeItemTable,
  type StoredKnowledgeItemData,
} from '../../data/db/schema'
import { fileEntryService } from '../../data/file/FileEntryService'
import { keepValidFields } from '../../data/migration/keepValidFields'
import { readList, readText, readTime } from '../../data/migration/legacyValues'
import { copyOldFile, placeOf } from '../../data/migration/storeFile'
import { legacyModelToUniqueId } from '../../data/migration/messages/legacyModel'
import { listOldAssistants } from '../../data/migration/providers/AssistantMigrator'
import type { MigrationContext, Migrator } from '../../data/migration/types'
import { tryToWrite } from '../../data/migration/writeEach'
import { ModelService } from '../../data/model/ModelService'
import {
  getKnowledgeBaseDirectory,
  getKnowledgeBaseFilePath,
  needsProcessedArtifactReservation,
  nextFreeKnowledgeRelativePath,
  ReservedPaths,
  reserveImportedFileRelativePath,
  ZENTRI_META_DIR,
} from '../files/layout'
import { captureNoteSnapshotFile } from '../files/snapshots'
import {
  findFolderFiles,
  type FolderFile,
  lastSegment,
  loadersOf,
  type OldRecord,
  placeBelow,
  readSources,
} from './oldItems'

type ItemRow = typeof knowledgeItemTable.$inferInsert & { id: string }

interface FoundBase {
  old: unknown
  items: { item: unknown; files: FolderFile[] }[]
}

/**
 * Knowledge bases with all that was added to them. What the old index holds comes with `KnowledgeVectorMigrator`; until
 * then each document has yet to be indexed.
 */
export class KnowledgeMigrator implements Migrator {
  readonly id = 'knowledge'
  private bases: FoundBase[] = []

  /** Their ids are made of the old ones, so an interrupted run is found again. */
  async reset({ old }: MigrationContext): Promise<void> {
    for (const base of readList(old.find('knowledgeBases'))) {
      if (!isRecord(base)) continue
      await fs.rm(getKnowledgeBaseDirectory(toBaseId(base.id)), { recursive: true, force: true })
    }
  }

  async prepare({ old }: MigrationContext): Promise<number> {
    const notes = await old.dexieExport.readTable('knowledge_notes')
    const noteOf = new Map(notes.filter(isRecord).map((note) => [note.id, note]))
    this.bases = readList(old.find('knowledgeBases')).map((base): FoundBase => {
      if (!isRecord(base)) return { old: base, items: [] }
      const sources = readSources(old, String(base.id))
      const items = readList(base.items).map((item) => {
        if (!isRecord(item)) return { item, files: [] }
        const note = item.type === 'note' ? noteOf.get(item.id) : undefined
        return {
          item: {
            ...item,
            ...(note && { content: note.content, sourceUrl: note.sourceUrl ?? item.sourceUrl }),
          },
          files: item.type === 'directory' ? findFolderFiles(item, sources) : [],
        }
      })
      return { old: base, items }
    })
    return this.bases.reduce(
      (sum, { items }) => items.reduce((all, { files }) => all + 1 + files.length, sum + 1),
      0,
    )
  }

  async execute(context: MigrationContext): Promise<void> {
    const { database, ids } = context
    for (const [index, { old, items }] of this.bases.entries()) {
      const name = (isRecord(old) && (readText(old.name)?.trim() || readText(old.id))) || ''
      const row = isRecord(old) ? transformKnowledgeBase(old, name) : undefined
      if (row && isRecord(old)) row.rerankModelId = findModel(context, old.rerankModel)
      const isWritten =
        row !== undefined &&
        !ids.get('knowledgeBase', String((old as OldRecord).id)) &&
        database.withWriteTx((tx) =>
          tryToWrite(context, tx, {
            name,
            write: (inner) => inner.insert(knowledgeBaseTable).values(row).run(),
          }),
        )
      if (!isWritten) {
        if (!row) context.skip('damaged', name)
        else if (ids.get('knowledgeBase', String((old as OldRecord).id))) context.skip('duplicate', name)
        for (const { files } of items)
          for (let i = 0; i <= files.length; i += 1) context.skip('refused', name)
        continue
      }
      ids.set('knowledgeBase', String((old as OldRecord).id), row.id)
      const writer = new ItemWriter(context, row)
      for (const { item, files } of items) {
        await writer.write(item, files)
        await context.progress(index / this.bases.length)
      }
    }
    linkAssistants(context)
  }

  validate({ database }: MigrationContext): number {
    const tables = [knowledgeBaseTable, knowledgeItemTable]
    return tables.reduce(
      (sum, table) => sum + database.getDb().select({ count: count() }).from(table).get()!.count,
      0,
    )
  }
}

/** Null for one that wasn't taken over: it would cost the whole base. */
function findModel({ database }: MigrationContext, model: unknown): UniqueModelId | null {
  const id = legacyModelToUniqueId(model)
  return id && new ModelService(database).existsByIdTx(database.getDb(), id) ? id : null
}

const toBaseId = (oldId: unknown): string => v5(`knowledge base ${String(oldId)}`, v5.URL)

/** Without its embedding model: it gets that together with the vectors. */
function transformKnowledgeBase(
  old: OldRecord,
  name: string,
): typeof knowledgeBaseTable.$inferInsert & { id: string } {
  const { chunkSize, chunkOverlap, threshold, documentCount } = keepValidFields(
    CreateKnowledgeBaseSchema,
    old,
  )
  const size = chunkSize ?? DEFAULT_KNOWLEDGE_BASE_CHUNK_SIZE
  const overlap = chunkOverlap ?? DEFAULT_KNOWLEDGE_BASE_CHUNK_OVERLAP
  const { preprocessProvider } = old
  const processor = isRecord(preprocessProvider) ? preprocessProvider.provider : undefined
  const createdAt = readTime(old.created_at) ?? Date.now()
  return {
    id: toBaseId(old.id),
    name,
    chunkSize: size,
    chunkOverlap: overlap < size ? overlap : Math.floor(size / 5),
    threshold: threshold ?? null,
    documentCount: documentCount ?? null,
    fileProcessorId: (isRecord(processor) && readText(processor.id)) || null,
    createdAt,
    updatedAt: readTime(old.updated_at) ?? createdAt,
  }
}

/** The items of one base, and their files. */
class ItemWriter {
  private readonly reserved = new ReservedPaths()
  private readonly taken = new Set<unknown>()

  constructor(
    private readonly context: MigrationContext,
    private readonly base: { id: string; fileProcessorId?: string | null },
  ) {}

  async write(item: unknown, files: readonly FolderFile[]): Promise<void> {
    const isTwin = isRecord(item) && this.taken.has(item.id)
    const found = isRecord(item) && !isTwin ? await this.transform(item) : undefined
    if (!found || !isRecord(item)) {
      const name = isRecord(item) ? nameOf(item) : ''
      for (let i = 0; i <= files.length; i += 1) this.context.skip(isTwin ? 'duplicate' : 'damaged', name)
      return
    }
    if (readText(item.id)) this.taken.add(item.id)
    this.insert(item, found)
    if (item.type !== 'directory') return this.keepLoaders(loadersOf(item), found.id)
    if (files.length === 0) this.context.warn('not_indexed', nameOf(item))
    for (const file of files) {
      const below = placeBelow(String(item.content), file.source)
      const child = await this.takeFile(`${found.data.relativePath}/${below}`, file.source, file.source)
      const row = { ...this.rowOf(item, 'file', child), groupId: found.id }
      this.insert(item, row)
      this.keepLoaders([file.loader], row.id)
    }
  }

  private insert(item: OldRecord, row: ItemRow): void {
    const { database } = this.context
    const write = (tx: Parameters<Parameters<typeof database.withWriteTx>[0]>[0]) =>
      void tx.insert(knowledgeItemTable).values(row).run()
    database.withWriteTx((tx) => tryToWrite(this.context, tx, { name: nameOf(item), write }))
  }

  /** By these the pieces of the old index find their document. One that was added by itself goes before a folder's. */
  private keepLoaders(loaders: readonly string[], id: string): void {
    for (const loader of loaders) {
      const key = `${this.base.id} ${loader}`
      if (!this.context.ids.get('knowledgeItem', key)) this.context.ids.set('knowledgeItem', key, id)
    }
  }

  private async transform(item: OldRecord): Promise<ItemRow | undefined> {
    const text = readText(item.content)
    switch (item.type) {
      case 'file':
        return this.transformFile(item)
      case 'url':
      case 'sitemap': {
        const url = text?.trim()
        return url ? this.rowOf(item, 'url', { source: url, url }) : undefined
      }
      case 'note': {
        if (!text?.trim()) return undefined
        const source = readText(item.sourceUrl) ?? text.trim().split('\n', 1)[0]!
        const relativePath = await captureNoteSnapshotFile(this.base.id, source, text, this.reserved)
        return this.rowOf(item, 'note', { source, content: text, relativePath })
      }
      case 'directory': {
        if (!text?.trim()) return undefined
        const isFree = (name: string) => !this.reserved.has(name)
        const folder = nextFreeKnowledgeRelativePath(toSafeName(lastSegment(text)), isFree, false)
        this.reserved.add(folder)
        return this.rowOf(item, 'directory', { source: text, relativePath: folder })
      }
      default:
        return undefined
    }
  }

  /** Of the store of files, where the old program has put a copy. */
  private async transformFile(item: OldRecord): Promise<ItemRow | undefined> {
    const record = isRecord(item.content) ? item.content : { id: item.content }
    const id = this.context.ids.get('file', record.id)
    const entry = id ? fileEntryService.findByIdTx(this.context.database.getDb(), id) : null
    const given = readText(record.origin_name) ?? readText(record.name)
    const name = (given && lastSegment(given)) || (entry && [entry.name, entry.ext].filter(Boolean).join('.'))
    if (!name) return undefined
    const place = entry ? placeOf(entry, application.getPath('feature.files.data')) : readText(record.path)
    return this.rowOf(item, 'file', await this.takeFile(name, place, name))
  }

  private async takeFile(
    wanted: string,
    place: string | undefined,
    source: string,
  ): Promise<StoredKnowledgeItemData> {
    const clean = wanted.split('/').map(toSafeName)
    const name = clean.join('/')
    const hasText = needsProcessedArtifactReservation(this.base.fileProcessorId, name)
    const relativePath = reserveImportedFileRelativePath(name, hasText, this.reserved)
    const target = getKnowledgeBaseFilePath(this.base.id, relativePath)
    await fs.mkdir(path.dirname(target), { recursive: true })
    const isThere = place && path.isAbsolute(place) && (await copyOldFile(place, target))
    // It is still found by what the index holds of it.
    if (!isThere) this.context.warn('missing_file', lastSegment(source))
    return { source, relativePath }
  }

  private rowOf(item: OldRecord, type: ItemRow['type'], data: StoredKnowledgeItemData): ItemRow {
    const createdAt = readTime(item.created_at) ?? Date.now()
    const error = readText(item.processingError)?.trim() || t('migration.not_indexed')
    return {
      id: v7(),
      baseId: this.base.id,
      type,
      data,
      status: 'failed',
      error,
      createdAt,
      updatedAt: readTime(item.updated_at) ?? createdAt,
    }
  }
}

/** The folder of our own in each base is not for documents. */
const toSafeName = (name: string): string => {
  const safe = sanitizeFilename(name)
  return safe.toLowerCase() === ZENTRI_META_DIR ? safe.slice(1) : safe
}

const nameOf = ({ content, id }: OldRecord): string =>
  (isRecord(content) ? readText(content.origin_name) : readText(content)?.split('\n', 1)[0]) ??
  readText(id) ??
  ''

function linkAssistants({ old, ids, database }: MigrationContext): void {
  for (const assistant of listOldAssistants(old)) {
    const assistantId = isRecord(assistant) ? ids.get('assistant', assistant.id) : undefined
    if (!isRecord(assistant) || !assistantId) continue
    for (const base of readList(assistant.knowledge_bases)) {
      const knowledgeBaseId = isRecord(base) ? ids.get('knowledgeBase', base.id) : undefined
      if (!knowledgeBaseId) continue
      database
        .getDb()
        .insert(assistantKnowledgeBaseTable)
        .values({ assistantId, knowledgeBaseId })
        .onConflictDoNothing()
        .run()
    }
  }
}
