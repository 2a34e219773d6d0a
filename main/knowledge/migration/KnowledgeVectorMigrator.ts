import { INDEXABLE_KNOWLEDGE_ITEM_TYPES, type KnowledgeItem } from '@shared/data/knowledge'
import { parseUniqueModelId } from '@shared/data/model'
import { isRecord } from '@shared/utils/isRecord'
import { count, eq, inArray } from 'drizzle-orm'

import { knowledgeBaseTable, knowledgeItemTable, userProviderTable } from '../../data/db/schema'
import { KnowledgeItemService } from '../../data/knowledge/KnowledgeItemService'
import { readList } from '../../data/migration/legacyValues'
import { legacyModelToUniqueId } from '../../data/migration/messages/legacyModel'
import type { MigrationContext, Migrator } from '../../data/migration/types'
import { ModelService } from '../../data/model/ModelService'
import { collectKnowledgeReservedRelativePaths, getKnowledgeVectorStoreFilePathSync } from '../files/layout'
import { captureUrlSnapshotFile } from '../files/snapshots'
import { hashEmbeddingText, type IndexEmbedding } from '../store/materialRows'
import { StoreThread } from '../store/StoreThread'
import { giveUp, openPieces } from './oldItems'

type Pieces = NonNullable<ReturnType<typeof openPieces>>

/** So many vectors are in memory at a time. */
const PIECES_AT_ONCE = 200
const BETWEEN_PIECES = '\n\n'

/** What the old indexes hold, texts and vectors, so that nothing has to be read and paid for again. */
export class KnowledgeVectorMigrator implements Migrator {
  readonly id = 'knowledge_vector'
  private written = 0

  prepare({ database }: MigrationContext): number {
    const isIndexed = inArray(knowledgeItemTable.type, [...INDEXABLE_KNOWLEDGE_ITEM_TYPES])
    return database.getDb().select({ count: count() }).from(knowledgeItemTable).where(isIndexed).get()!.count
  }

  async execute(context: MigrationContext): Promise<void> {
    let failure: Error | undefined
    const thread = new StoreThread((error) => (failure = error))
    try {
      const listed = readList(context.old.find('knowledgeBases')).filter(isRecord)
      // A base that stands there twice was taken over once.
      const bases = new Map(
        listed.toReversed().map((old) => [context.ids.get('knowledgeBase', String(old.id)), old]),
      )
      let done = 0
      for (const [baseId, old] of bases) {
        if (baseId) this.written += await new BaseIndexer(context, thread, baseId).run(old)
        done += 1
        await context.progress(done / bases.size)
      }
    } finally {
      await thread.stop()
    }
    if (failure) throw failure
  }

  /** Of documents in the indexes themselves. */
  validate(): number {
    return this.written
  }
}

class BaseIndexer {
  private readonly items: KnowledgeItemService

  constructor(
    private readonly context: MigrationContext,
    private readonly thread: StoreThread,
    private readonly baseId: string,
  ) {
    this.items = new KnowledgeItemService(context.database)
  }

  /** Answers how many documents the new index holds. */
  async run(old: Record<string, unknown>): Promise<number> {
    const { baseId, context, thread } = this
    const listed = this.items.getItemsByBaseId(baseId).filter(({ type }) => type !== 'directory')
    const pieces = openPieces(context.old, String(old.id))
    try {
      const { rowids, dimensions } = this.attribute(pieces, String(old.id))
      const isEmbedded = dimensions > 0 && this.setEmbeddingModel(old, dimensions)
      if (!isEmbedded && old.model && listed.length > 0)
        context.warn('without_embedding_model', String(old.name))
      await thread.ask('open', baseId, getKnowledgeVectorStoreFilePathSync(baseId))
      for (const item of listed) {
        const own: number[] = rowids.get(item.id) ?? []
        const isThere = pieces && (await this.move(item, pieces, own, isEmbedded ? dimensions : 0))
        if (!isThere) context.skip('not_indexed', titleOf(item))
        await context.progress(0)
      }
      const { materials } = (await thread.ask('call', baseId, 'describeIndexCounts')) as { materials: number }
      await thread.ask('call', baseId, 'checkpoint')
      return materials
    } finally {
      pieces?.close()
      await thread.ask('close', baseId)
    }
  }

  /** Which pieces belong to which item, and how wide their vectors are. */
  private attribute(
    pieces: Pieces | undefined,
    oldId: string,
  ): { rowids: Map<string, number[]>; dimensions: number } {
    const rowids = new Map<string, number[]>()
    let dimensions = 0
    try {
      for (const { rowid, uniqueLoaderId, vector } of pieces?.iterateRows() ?? []) {
        if (!dimensions && vector.status === 'decoded') dimensions = vector.value.length
        const itemId = this.context.ids.get('knowledgeItem', `${this.baseId} ${uniqueLoaderId}`)
        if (!itemId) continue
        if (!rowids.has(itemId)) rowids.set(itemId, [])
        rowids.get(itemId)!.push(rowid)
      }
    } catch (error) {
      // Half of a document would look like all of it.
      giveUp(oldId, error)
      return { rowids: new Map(), dimensions: 0 }
    }
    return { rowids, dimensions }
  }

  /** Brings the model back where only its service is left. Without a model, the base finds documents by their words. */
  private setEmbeddingModel({ model }: Record<string, unknown>, dimensions: number): boolean {
    const { database } = this.context
    const embeddingModelId = legacyModelToUniqueId(model)
    if (!embeddingModelId) return false
    const models = new ModelService(database)
    if (!models.existsByIdTx(database.getDb(), embeddingModelId)) {
      const { providerId, modelId } = parseUniqueModelId(embeddingModelId)
      const isProvider = eq(userProviderTable.providerId, providerId)
      if (!database.getDb().select().from(userProviderTable).where(isProvider).get()) return false
      models.create(models.enrichCreateItems([{ providerId, modelId, capabilities: ['embedding'] }]))
    }
    database
      .getDb()
      .update(knowledgeBaseTable)
      .set({ embeddingModelId, dimensions })
      .where(eq(knowledgeBaseTable.id, this.baseId))
      .run()
    return true
  }

  /** With `dimensions`, pieces without a vector of this width are left out: an index has all vectors or none. */
  private async move(
    item: KnowledgeItem,
    pieces: Pieces,
    rowids: readonly number[],
    dimensions: number,
  ): Promise<boolean> {
    const texts: string[] = []
    for (let from = 0; from < rowids.length; from += PIECES_AT_ONCE) {
      const embeddings: IndexEmbedding[] = []
      for (const { pageContent, vector } of pieces.loadRowsByRowids(
        rowids.slice(from, from + PIECES_AT_ONCE),
      )) {
        if (!pageContent.trim()) continue
        if (dimensions > 0) {
          if (vector.status !== 'decoded' || vector.value.length !== dimensions) continue
          embeddings.push({ embeddingTextHash: hashEmbeddingText(pageContent), vector: vector.value })
        }
        texts.push(pageContent)
      }
      if (embeddings.length > 0) await this.thread.ask('call', this.baseId, 'addEmbeddings', embeddings)
    }
    if (texts.length === 0) return false
    const text = texts.join(BETWEEN_PIECES)
    await this.thread.ask('call', this.baseId, 'rebuildMaterial', item.id, {
      material: { relativePath: await this.placeOf(item, text) },
      content: { text },
      units: unitsOf(texts),
      usesEmbeddings: dimensions > 0,
      embeddings: [],
    })
    this.items.updateStatus(item.id, 'completed')
    return true
  }

  /** Of a web page, the base keeps what it said then. */
  private async placeOf({ id, type, data }: KnowledgeItem, text: string): Promise<string> {
    if (data.relativePath) return data.relativePath
    const reserved = collectKnowledgeReservedRelativePaths(this.items.getItemsByBaseId(this.baseId))
    const relativePath = await captureUrlSnapshotFile(this.baseId, data.source, text, reserved)
    this.items.updateSnapshotRelativePath(id, type as 'url', relativePath)
    return relativePath
  }
}

function unitsOf(texts: readonly string[]) {
  let charStart = 0
  return texts.map((text, unitIndex) => {
    const unit = { unitType: 'chunk', unitIndex, charStart, charEnd: charStart + text.length }
    charStart = unit.charEnd + BETWEEN_PIECES.length
    return unit
  })
}

const titleOf = ({ data }: KnowledgeItem): string => data.relativePath ?? data.source
