import fs from 'node:fs/promises'

import { DataApiErrorFactory } from '@shared/data/api/errors'
import {
  type CreateKnowledgeBase,
  getKnowledgeItemDisplayTitle,
  type KnowledgeAddItemInput,
  type KnowledgeBase,
  type KnowledgeChunk,
  knowledgeErrorCodes,
  type KnowledgeItem,
  type KnowledgeItemStatus,
  type KnowledgeItemType,
  type ListedKnowledgeBase,
} from '@shared/data/knowledge'
import { estimateTokenCount } from '@shared/ai/tokenEstimate'
import { IpcError } from '@shared/ipc/IpcError'

import { application } from '../core/application'
import { BaseService, DependsOn, Injectable } from '../core/lifecycle'
import { knowledgeBaseService } from '../data/knowledge/KnowledgeBaseService'
import { knowledgeItemService } from '../data/knowledge/KnowledgeItemService'
import { onDidMovePersonalFile } from '../files/personalFiles'
import { KnowledgeBaseAdminService } from './baseAdmin'
import { deriveConceptId, loadVisibleItems } from './concepts'
import { getKnowledgeBaseFilePath } from './files/layout'
import { compileGrepRegex, grepText } from './grepConcept'
import { createCheckFileProcessingJobHandler } from './jobs/checkFileProcessing'
import { indexDocumentsJobHandler } from './jobs/indexDocuments'
import { createPrepareRootJobHandler } from './jobs/prepareRoot'
import { createReindexSubtreeJobHandler, deleteSubtreeJobHandler } from './jobs/subtreeJobs'
import { KnowledgeIngestionService } from './KnowledgeIngestionService'
import { isNotFound } from './notFound'
import { searchKnowledgeBase } from './search'
import { createKnowledgeServerTools, registerKnowledgeTools } from './tools/knowledgeTools'

const PAGE_CHARS = 20_000
const DEFAULT_MAX_MATCHES = 20
const DEFAULT_TREE_LIMIT = 200

interface KnowledgeTreeNode {
  depth: number
  title: string
  type: KnowledgeItemType
  status: KnowledgeItemStatus
  /** Folders have none. */
  conceptId?: string
}

/**
 * The knowledge bases: what pages, chats, agents and other programs ask of them. A document goes by its concept id,
 * which says where it lies in its base.
 */
@Injectable('KnowledgeService')
@DependsOn(['DbService', 'JobManager', 'KnowledgeVectorStoreService', 'FileProcessingService'])
export class KnowledgeService extends BaseService {
  private readonly ingestion = new KnowledgeIngestionService()
  private readonly admin = new KnowledgeBaseAdminService(this.ingestion)

  protected override onInit(): void {
    const manager = application.get('JobManager')
    manager.registerHandler('knowledge.index-documents', indexDocumentsJobHandler)
    manager.registerHandler('knowledge.prepare-root', createPrepareRootJobHandler(this.ingestion))
    manager.registerHandler(
      'knowledge.check-file-processing-result',
      createCheckFileProcessingJobHandler(this.ingestion),
    )
    manager.registerHandler('knowledge.delete-subtree', deleteSubtreeJobHandler)
    manager.registerHandler('knowledge.reindex-subtree', createReindexSubtreeJobHandler(this.ingestion))
    this.registerDisposable(registerKnowledgeTools())
    this.registerDisposable(
      onDidMovePersonalFile(({ from, to }) => knowledgeItemService.followMovedSources(from, to)),
    )
    this.ingestion.recoverInterruptedItems()
    this.ingestion.recoverDeletingItems()
    this.ingestion.removeLeftoverWork()
  }

  // ---- bases ------------------------------------------------------------------------------------------

  createBase = (input: CreateKnowledgeBase) => this.admin.createBase(input)
  deleteBase = (baseId: string) => this.admin.deleteBase(baseId)
  restoreBase: KnowledgeBaseAdminService['restoreBase'] = (request) => this.admin.restoreBase(request)
  enableEmbeddingModel: KnowledgeIngestionService['enableEmbeddingModel'] = (baseId, patch) =>
    this.ingestion.enableEmbeddingModel(baseId, patch)

  listBases = (): ListedKnowledgeBase[] => knowledgeBaseService.list({ page: 1, limit: 100 }).items
  hasAnyBase = (): boolean => knowledgeBaseService.list({ page: 1, limit: 1 }).total > 0

  /** Directories that no base owns; the clean-up of the storage offers to remove them. */
  inspectOrphanBaseArtifacts = () => this.admin.inspectOrphanBaseArtifacts()
  removeOrphanBaseArtifacts = (baseId: string) => this.admin.removeOrphanBaseArtifacts(baseId)

  // ---- items ------------------------------------------------------------------------------------------

  addItems: KnowledgeIngestionService['addItems'] = (baseId, items, strategy) =>
    this.ingestion.addItems(baseId, items, strategy)
  deleteItems = (baseId: string, itemIds: readonly string[]) => this.ingestion.deleteItems(baseId, itemIds)
  reindexItems = (baseId: string, itemIds: readonly string[]) => this.ingestion.reindexItems(baseId, itemIds)

  listRootItems = (baseId: string): KnowledgeItem[] => knowledgeItemService.getRootItemsByBaseId(baseId)

  async getFilePath(itemId: string): Promise<string> {
    const { baseId, type, data } = knowledgeItemService.getById(itemId)
    const file =
      data.relativePath && type !== 'directory' && getKnowledgeBaseFilePath(baseId, data.relativePath)
    const isThere =
      file &&
      (await fs.access(file).then(
        () => true,
        () => false,
      ))
    if (isThere) return file
    throw new IpcError(knowledgeErrorCodes.SOURCE_PATH_UNAVAILABLE, 'The file of this item is not available')
  }

  /** Answers go on citing what was deleted, also whole bases. */
  async getConceptFilePath(baseId: string, conceptId: string): Promise<string> {
    try {
      const [itemId = ''] = this.findConcepts(baseId, [conceptId]).itemIds
      return await this.getFilePath(itemId)
    } catch (error) {
      if (!isNotFound(error)) throw error
      throw new IpcError(
        knowledgeErrorCodes.SOURCE_PATH_UNAVAILABLE,
        'It was deleted from the knowledge base',
      )
    }
  }

  async listItemChunks(itemId: string, range: { offset: number; limit: number }) {
    const { baseId } = knowledgeItemService.getById(itemId)
    const store = await this.findStore(baseId)
    if (!store) return { items: [], total: 0 }
    const [units, total] = await Promise.all([
      store.listMaterialUnits(itemId, range),
      store.countMaterialUnits(itemId),
    ])
    const items = units.map(({ unitId, text, unitIndex, charStart, charEnd }): KnowledgeChunk => {
      const metadata = { chunkIndex: unitIndex, tokenCount: estimateTokenCount(text), charStart, charEnd }
      return { id: String(unitId), content: text, metadata }
    })
    return { items, total }
  }

  /** For agents: see there. */
  createServerTools = createKnowledgeServerTools

  // ---- documents --------------------------------------------------------------------------------------

  search = searchKnowledgeBase

  /** A part of the text that was read; without a range, its beginning. */
  async readConcept(
    baseId: string,
    conceptId: string,
    { charStart = 0, charEnd }: { charStart?: number; charEnd?: number } = {},
  ) {
    const { item, text } = await this.loadConcept(baseId, conceptId)
    const totalChars = text.length
    const start = Math.min(Math.max(0, charStart), totalChars)
    const end = Math.min(Math.max(start, charEnd ?? totalChars), start + PAGE_CHARS, totalChars)
    return {
      conceptId,
      title: getKnowledgeItemDisplayTitle(item),
      itemType: item.type,
      totalChars,
      charStart: start,
      charEnd: end,
      content: text.slice(start, end).toWellFormed(),
      truncated: end < totalChars,
    }
  }

  async grepConcept(
    baseId: string,
    conceptId: string,
    {
      pattern,
      ignoreCase = false,
      maxMatches = DEFAULT_MAX_MATCHES,
    }: { pattern: string; ignoreCase?: boolean; maxMatches?: number },
  ) {
    const regex = compileGrepRegex(pattern, ignoreCase)
    const { item, text } = await this.loadConcept(baseId, conceptId)
    const found = await grepText({ text, pattern: regex, limit: maxMatches })
    return { conceptId, title: getKnowledgeItemDisplayTitle(item), itemType: item.type, ...found }
  }

  /** Folders and what they hold, one after another. */
  getOrganizationTree(
    baseId: string,
    { maxDepth = Infinity, limit = DEFAULT_TREE_LIMIT }: { maxDepth?: number; limit?: number } = {},
  ): { totalItems: number; truncated: boolean; nodes: KnowledgeTreeNode[] } {
    const items = knowledgeItemService.getItemsByBaseId(baseId)
    const byParent = Map.groupBy(items, ({ groupId }) => groupId)
    const nodes: KnowledgeTreeNode[] = []
    const visit = (parentId: string | null, depth: number): void => {
      if (depth > maxDepth) return
      for (const item of byParent.get(parentId) ?? []) {
        const { id, type, status } = item
        nodes.push({
          depth,
          title: getKnowledgeItemDisplayTitle(item),
          type,
          status,
          conceptId: deriveConceptId(item),
        })
        visit(id, depth + 1)
      }
    }
    visit(null, 0)
    return { totalItems: items.length, truncated: nodes.length > limit, nodes: nodes.slice(0, limit) }
  }

  async deleteConcepts(baseId: string, conceptIds: readonly string[]) {
    const { found, itemIds, notFound } = this.findConcepts(baseId, conceptIds)
    await this.deleteItems(baseId, itemIds)
    return { deleted: found, notFound }
  }

  async refreshConcepts(baseId: string, conceptIds: readonly string[]) {
    const { found, itemIds, notFound } = this.findConcepts(baseId, conceptIds)
    await this.reindexItems(baseId, itemIds)
    return { refreshed: found, notFound }
  }

  addConcepts = (baseId: string, items: readonly KnowledgeAddItemInput[]) =>
    this.addItems(baseId, items, 'rename')

  private findConcepts(baseId: string, conceptIds: readonly string[]) {
    const items = new Map(
      knowledgeItemService.getItemsByBaseId(baseId).map((item) => [deriveConceptId(item), item.id]),
    )
    const found = conceptIds.filter((id) => items.has(id))
    return {
      found,
      itemIds: found.map((id) => items.get(id)!),
      notFound: conceptIds.filter((id) => !items.has(id)),
    }
  }

  private async loadConcept(
    baseId: string,
    conceptId: string,
  ): Promise<{ item: KnowledgeItem; text: string }> {
    const store = await this.findStore(baseId)
    const material = await store?.getMaterialByRelativePath(conceptId)
    const item = material && loadVisibleItems(baseId, [material.materialId]).get(material.materialId)
    const text = item && (await store!.readMaterialContent(item.id))
    if (item && typeof text === 'string') return { item, text }
    const isKnown = knowledgeItemService
      .getItemsByBaseId(baseId)
      .some((each) => deriveConceptId(each) === conceptId)
    throw DataApiErrorFactory.notFound(isKnown ? 'KnowledgeConceptContent' : 'KnowledgeConcept', conceptId)
  }

  private findStore(baseId: string) {
    const base: KnowledgeBase = knowledgeBaseService.getById(baseId)
    return application.get('KnowledgeVectorStoreService').getIndexStoreIfExists(base)
  }
}
