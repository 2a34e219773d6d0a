import fs from 'node:fs/promises'

import { DataApiErrorFactory } from '@shared/data/api/errors'
import {
  INDEXABLE_KNOWLEDGE_ITEM_TYPES,
  KNOWLEDGE_ITEM_ERROR_INDEXING_INTERRUPTED,
  type KnowledgeBase,
} from '@shared/data/knowledge'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { isNodeError } from '../core/fs'
import { BaseService, DependsOn, Injectable } from '../core/lifecycle'
import { loggerService } from '../core/logger'
import { knowledgeItemService } from '../data/knowledge/KnowledgeItemService'
import { getKnowledgeBaseDirectory, getKnowledgeVectorStoreFilePathSync } from './files/layout'
import type { ChunkedMaterial, ChunkSettings } from './store/chunking'
import { INDEX_SCHEMA_VERSION } from './store/schema'
import type { KnowledgeIndexStore } from './store/KnowledgeIndexStore'
import { StoreThread } from './store/StoreThread'
import type { StoreTasks } from './store/storeWorker'

const logger = loggerService.withContext('KnowledgeVectorStoreService')

const OPERATIONS = [
  'rebuildMaterial',
  'addEmbeddings',
  'deleteMaterials',
  'reclaimSpace',
  'checkpoint',
  'listExistingEmbeddingHashes',
  'listMaterialUnits',
  'countMaterialUnits',
  'getMaterialByRelativePath',
  'readMaterialContent',
  'describeIndexCounts',
  'search',
] as const
type Operation = (typeof OPERATIONS)[number]

/** Pieces, each with the hash by which its vector is found. */
export type HashedMaterial = ReturnType<StoreTasks['hash']>

/** The index of one base, as it is reached from this thread. */
type KnowledgeStore = {
  [Name in Operation]: (
    ...values: Parameters<KnowledgeIndexStore[Name]>
  ) => Promise<Awaited<ReturnType<KnowledgeIndexStore[Name]>>>
}

/** Keeps the indexes open that are in use. All of them live in one thread of their own. */
@Injectable('KnowledgeVectorStoreService')
@DependsOn(['DbService'])
export class KnowledgeVectorStoreService extends BaseService {
  private readonly thread = new StoreThread((error) => {
    logger.error('The thread of the knowledge indexes has ended', error)
    this.stores.clear()
  })
  private readonly stores = new Map<string, Promise<KnowledgeStore>>()

  /** Opens it, or makes it where there is none. */
  async getIndexStore(base: Pick<KnowledgeBase, 'id'>): Promise<KnowledgeStore> {
    const { id: baseId } = base
    const known = this.stores.get(baseId)
    if (known) return known
    const opening = this.open(baseId)
    this.stores.set(baseId, opening)
    try {
      const store = await opening
      logger.info('Opened knowledge index store', { baseId, cacheSize: this.stores.size })
      return store
    } catch (error) {
      if (this.stores.get(baseId) === opening) this.stores.delete(baseId)
      throw error
    }
  }

  /** Makes nothing: the base may have been deleted meanwhile. */
  async getIndexStoreIfExists(base: Pick<KnowledgeBase, 'id'>): Promise<KnowledgeStore | undefined> {
    const known = this.stores.get(base.id)
    if (known) return known
    try {
      const stats = await fs.stat(getKnowledgeVectorStoreFilePathSync(base.id))
      return stats.isFile() ? await this.getIndexStore(base) : undefined
    } catch (error) {
      if (!isNodeError(error, 'ENOENT')) throw error
      logger.debug('Knowledge index store does not exist on disk', { baseId: base.id })
      tellWhatIsLost(base.id)
      return undefined
    }
  }

  /** With the whole directory of the base. */
  async deleteStore(baseId: string): Promise<void> {
    const directory = getKnowledgeBaseDirectory(baseId)
    const opened = this.stores.get(baseId)
    try {
      if (opened) await this.thread.ask('close', baseId)
      await fs.rm(directory, { recursive: true, force: true, maxRetries: 5 })
      logger.info('Deleted knowledge index store', { baseId, hadCachedStore: Boolean(opened) })
    } finally {
      this.stores.delete(baseId)
    }
  }

  /** Documents as pieces, each with the hash by which its vector is found. */
  chunk = (settings: ChunkSettings, documents: readonly { text: string }[]) =>
    this.thread.ask('chunk', settings, documents)

  /** The same for pieces that were cut again. */
  hash = (material: ChunkedMaterial): Promise<HashedMaterial> => this.thread.ask('hash', material)

  protected override async onStop(): Promise<void> {
    logger.info('Stopping knowledge index stores', { storeCount: this.stores.size })
    for (const baseId of this.stores.keys()) {
      try {
        await this.thread.ask('close', baseId)
      } catch (error) {
        logger.error('Failed to close knowledge index store', { baseId }, error)
      }
    }
    this.stores.clear()
    await this.thread.stop()
    logger.info('Stopped knowledge index stores')
  }

  private async open(baseId: string): Promise<KnowledgeStore> {
    const file = getKnowledgeVectorStoreFilePathSync(baseId)
    const openFile = () => this.thread.ask('open', baseId, file)
    const { storedVersion, hasAnyMaterial } = await openFile().catch(async (error: unknown) => {
      if (!isDamaged(error)) throw error
      await this.removeDamagedIndex(baseId, error)
      return openFile()
    })
    if (storedVersion !== undefined) {
      logger.warn('Knowledge index schema version mismatch — rebuilding the derived index', {
        baseId,
        storedVersion,
        expectedVersion: INDEX_SCHEMA_VERSION,
      })
    }
    if (!hasAnyMaterial) tellWhatIsLost(baseId)
    let replacement: Promise<void> | undefined
    const call = (name: Operation) => {
      const run = this.runStoreOperation(baseId, name)
      return (...values: unknown[]) =>
        run(...values).catch(async (error: unknown) => {
          if (isDamaged(error)) await (replacement ??= this.replaceDamagedIndex(baseId, error))
          throw error
        })
    }
    return Object.fromEntries(OPERATIONS.map((name) => [name, call(name)])) as unknown as KnowledgeStore
  }

  /** For the next one who asks. */
  private async replaceDamagedIndex(baseId: string, error: unknown): Promise<void> {
    try {
      await this.removeDamagedIndex(baseId, error)
    } finally {
      this.stores.delete(baseId)
    }
    await this.getIndexStore({ id: baseId })
  }

  /** Everything in it can be made again from the files of the base. */
  private async removeDamagedIndex(baseId: string, error: unknown): Promise<void> {
    logger.error('Knowledge index is damaged and begins anew', { baseId }, error)
    await this.thread.ask('close', baseId)
    const file = getKnowledgeVectorStoreFilePathSync(baseId)
    await Promise.all(['', '-wal', '-shm'].map((end) => fs.rm(file + end, { force: true, maxRetries: 5 })))
  }

  /** Who comes while a base is being deleted hears that, and not that a connection is closed. */
  private runStoreOperation(baseId: string, operation: Operation) {
    return async (...values: unknown[]): Promise<unknown> => {
      try {
        return await this.thread.ask('call', baseId, operation, ...values)
      } catch (error) {
        if (this.stores.has(baseId)) throw error
        logger.warn('Knowledge index store was closed during operation', { baseId, operation })
        throw DataApiErrorFactory.invalidOperation(
          operation,
          `Knowledge base '${baseId}' index store was closed during ${operation}; retry the operation`,
        )
      }
    }
  }
}

/** As SQLite says it; the code of the error stays behind in the other thread. */
const isDamaged = (error: unknown): boolean =>
  /^(?:file is not a database|database disk image is malformed)/.test(getErrorMessage(error))

/** The page offers to index them anew; otherwise they would look well, and nothing would find them. */
function tellWhatIsLost(baseId: string): void {
  const lost = knowledgeItemService
    .getItemsByBaseId(baseId)
    .filter(
      ({ type, status }) =>
        status === 'completed' && (INDEXABLE_KNOWLEDGE_ITEM_TYPES as readonly string[]).includes(type),
    )
  if (lost.length === 0) return
  logger.error(
    'Index store mounted with zero materials while the base has completed items — the index file was deleted, blanked or replaced; search will return empty results until the base is reindexed',
    { baseId },
  )
  const ids = lost.map(({ id }) => id)
  const error = KNOWLEDGE_ITEM_ERROR_INDEXING_INTERRUPTED
  knowledgeItemService.setSubtreeStatus(baseId, ids, 'failed', { error })
}
