import fs from 'node:fs/promises'
import path from 'node:path'

import { DataApiErrorFactory } from '@shared/data/api/errors'
import {
  type CreateKnowledgeBase,
  type KnowledgeAddItemInput,
  KnowledgeAddItemInputSchema,
  type KnowledgeBase,
  type KnowledgeItem,
} from '@shared/data/knowledge'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../core/application'
import { isNodeError, lstat } from '../core/fs'
import { loggerService } from '../core/logger'
import { knowledgeBaseService } from '../data/knowledge/KnowledgeBaseService'
import { knowledgeItemService } from '../data/knowledge/KnowledgeItemService'
import { exists } from '../files/fileOperations'
import { findDefaultDocumentReader } from '../files/processing/processorConfig'
import { copyFolder } from './copyFolder'
import { getKnowledgeBaseFilePath, getKnowledgeRoot, KnowledgeBaseIdSchema } from './files/layout'
import { classifyKnowledgeItemSource } from './itemSource'
import { cancelActiveKnowledgeJobs, knowledgeLockManager } from './jobs/knowledgeJobs'
import type { KnowledgeIngestionService } from './KnowledgeIngestionService'

const logger = loggerService.withContext('KnowledgeBaseAdminService')

/** A base is being created, and has no row yet. */
const ORPHAN_FRESHNESS_GATE_MS = 60 * 60_000

interface OrphanInspection {
  rootPath: string
  /** Directories that belong to no base. */
  artifacts: { baseId: string; path: string }[]
  /** False: something could not be judged, and there may be more. */
  complete: boolean
}

interface RestoreRequest {
  sourceBaseId: string
  name?: string
  embeddingModelId: string | null
  dimensions: number | null
}

/** Bases as a whole: the row and the directory with files and index come and go together. */
export class KnowledgeBaseAdminService {
  constructor(private readonly ingestion: KnowledgeIngestionService) {}

  async createBase(input: CreateKnowledgeBase): Promise<KnowledgeBase> {
    const base = knowledgeBaseService.create({ fileProcessorId: findDefaultDocumentReader(), ...input })
    const stores = application.get('KnowledgeVectorStoreService')
    return knowledgeLockManager.runExclusive(base.id, async () => {
      try {
        await stores.getIndexStore(base)
        return base
      } catch (error) {
        const details = { baseId: base.id }
        await stores.deleteStore(base.id).catch((failure: unknown) => {
          logger.warn('Failed to remove index store dir during createBase rollback', details, failure)
        })
        try {
          knowledgeBaseService.delete(base.id)
        } catch (failure) {
          logger.warn('Failed to delete knowledge base row during createBase rollback', details, failure)
        }
        throw error
      }
    })
  }

  async deleteBase(baseId: string): Promise<void> {
    knowledgeBaseService.getById(baseId)
    await cancelActiveKnowledgeJobs(baseId, 'delete-base', { onCancelTimeout: 'proceed' })
    await knowledgeLockManager.runExclusive(baseId, async () => {
      try {
        await application.get('KnowledgeVectorStoreService').deleteStore(baseId)
      } catch (error) {
        logger.error('Failed to delete knowledge base vector artifacts', { baseId }, error)
        throw error
      }
      try {
        knowledgeBaseService.delete(baseId)
      } catch (error) {
        const message = 'Failed to delete knowledge base SQLite row after artifact cleanup'
        logger.error(message, { baseId }, error)
        throw DataApiErrorFactory.invalidOperation(
          'deleteBase',
          `Vector artifacts were deleted, but SQLite knowledge base cleanup failed: ${getErrorMessage(error)}`,
        )
      }
    })
  }

  /** The same sources in a new base, with another embedding model or none; the old one stays as it is. */
  async restoreBase({ sourceBaseId, name, embeddingModelId, dimensions }: RestoreRequest) {
    const source = knowledgeBaseService.getById(sourceBaseId)
    const { restorable, copied, skipped } = await this.findRestorableItems(sourceBaseId)
    const requests = restorable.map(toRestoreRequest)
    const { rerankModelId, fileProcessorId, chunkSize, chunkOverlap, threshold, documentCount, groupId } =
      source
    const base = await this.createBase({
      name: name?.trim() || source.name,
      groupId,
      embeddingModelId,
      dimensions,
      rerankModelId,
      fileProcessorId,
      chunkSize,
      chunkOverlap,
      threshold,
      documentCount,
    })
    try {
      // Two items of one name are two items in the new base as well.
      await this.ingestion.addItems(base.id, requests, 'rename')
      for (const folder of copied) {
        await this.ingestion.scheduleAll(await copyFolder(base.id, folder), undefined, {
          log: logger,
          message: 'Failed to mark unscheduled knowledge item after a folder was copied',
          what: 'knowledge item',
        })
      }
    } catch (error) {
      const failure = `Failed to restore knowledge items: ${getErrorMessage(error)}`
      const cleanupFailure = await this.deleteBase(base.id).then(
        () => undefined,
        (cleanupError: unknown) => {
          const message = 'Failed to delete restored knowledge base after item restoration failed'
          logger.error(message, { sourceBaseId, restoredBaseId: base.id }, cleanupError)
          return `. Restored knowledge base '${base.id}' could not be cleaned up automatically: ${getErrorMessage(cleanupError)}. Please delete it manually.`
        },
      )
      throw DataApiErrorFactory.invalidOperation('restoreBase', failure + (cleanupFailure ?? ''))
    }
    return { base, skippedMissingSourceCount: skipped }
  }

  private async findRestorableItems(sourceBaseId: string) {
    const roots = knowledgeItemService.getRootItemsByBaseId(sourceBaseId)
    const states = await Promise.all(roots.map(classifyKnowledgeItemSource))
    const restorable = roots.filter((_item, index) => states[index] !== 'missing')
    const missing = roots.filter((_item, index) => states[index] === 'missing')
    // After a move to another computer, most folders are only here.
    const isCopied = await Promise.all(missing.map(hasCopyOfFolder))
    const copied = missing.filter((_item, index) => isCopied[index])
    const lost = missing.filter((_item, index) => !isCopied[index])
    for (const { id: itemId, type } of lost) {
      logger.warn('Skipping knowledge item with a missing source during restore', {
        sourceBaseId,
        itemId,
        type,
      })
    }
    const skipped = lost.length
    if (skipped > 0) {
      const counts = { skipped, restorable: restorable.length + copied.length }
      logger.warn('Restore skipped knowledge items whose source no longer exists', counts)
    }
    return { restorable, copied, skipped }
  }

  // ---- what belongs to nobody -------------------------------------------------------------------------

  async inspectOrphanBaseArtifacts(): Promise<OrphanInspection> {
    const rootPath = getKnowledgeRoot()
    const incomplete = { rootPath, artifacts: [], complete: false }
    try {
      if (!(await lstat(rootPath)).isDirectory) {
        logger.warn('Knowledge base root has an unexpected type', { rootPath })
        return incomplete
      }
    } catch (error) {
      if (isNodeError(error, 'ENOENT')) return { ...incomplete, complete: true }
      logger.warn('Failed to inspect knowledge base root', { rootPath }, error)
      return incomplete
    }
    const found: OrphanInspection = { rootPath, artifacts: [], complete: true }
    try {
      const owned = knowledgeBaseService.listAllIds()
      for (const entry of await fs.readdir(rootPath, { withFileTypes: true })) {
        const baseId = entry.name
        if (!KnowledgeBaseIdSchema.safeParse(baseId).success || owned.has(baseId)) continue
        const artifact = { baseId, path: path.join(rootPath, baseId) }
        if (entry.isSymbolicLink()) {
          logger.warn('Skipped symbolic-link knowledge base artifact', artifact)
          found.complete = false
        } else if (entry.isDirectory()) await judgeArtifact(artifact, found)
      }
      return found
    } catch (error) {
      logger.warn('Failed to inspect knowledge base ownership', { rootPath }, error)
      return incomplete
    }
  }

  /** False when a base of that id has come to be meanwhile. */
  async removeOrphanBaseArtifacts(baseId: string): Promise<boolean> {
    KnowledgeBaseIdSchema.parse(baseId)
    return knowledgeLockManager.runExclusive(baseId, async () => {
      if (knowledgeBaseService.listAllIds().has(baseId)) return false
      await application.get('KnowledgeVectorStoreService').deleteStore(baseId)
      return true
    })
  }
}

async function judgeArtifact(
  artifact: { baseId: string; path: string },
  found: OrphanInspection,
): Promise<void> {
  try {
    const { isDirectory, modifiedAt } = await lstat(artifact.path)
    if (!isDirectory) {
      logger.warn('Knowledge base artifact changed type during inspection', artifact)
      found.complete = false
    } else if (Date.now() - modifiedAt >= ORPHAN_FRESHNESS_GATE_MS) found.artifacts.push(artifact)
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return
    logger.warn('Failed to inspect knowledge base artifact age', artifact, error)
    found.complete = false
  }
}

const hasCopyOfFolder = async ({ baseId, type, data: { relativePath } }: KnowledgeItem) =>
  type === 'directory' && Boolean(relativePath) && exists(getKnowledgeBaseFilePath(baseId, relativePath!))

function toRestoreRequest(item: KnowledgeItem): KnowledgeAddItemInput {
  const { data, error } = KnowledgeAddItemInputSchema.safeParse(toRestoreRuntimeInput(item))
  if (data) return data
  const reason = `Cannot restore knowledge item '${item.id}' (${item.type}): ${getErrorMessage(error)}`
  throw DataApiErrorFactory.invalidOperation('restoreBase', reason)
}

/** Copies are taken from the old base: what the person had there may have changed or gone. */
function toRestoreRuntimeInput({ baseId, type, data }: KnowledgeItem): unknown {
  const locate = (relativePath?: string) => relativePath && getKnowledgeBaseFilePath(baseId, relativePath)
  const { source } = data
  switch (type) {
    case 'file': {
      const indexedPath = locate(data.indexedRelativePath)
      return { type, data: { source, path: locate(data.relativePath), ...(indexedPath && { indexedPath }) } }
    }
    case 'url': {
      const snapshotPath = locate(data.relativePath)
      return { type, data: { source, url: data.url, ...(snapshotPath && { snapshotPath }) } }
    }
    case 'note':
      return { type, data: { source, content: data.content } }
    default:
      return { type, data: { source } }
  }
}
