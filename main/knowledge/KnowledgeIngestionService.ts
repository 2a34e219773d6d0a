import fs from 'node:fs/promises'

import { createFilePathHandle } from '@shared/data/file'
import { isFileProcessorId } from '@shared/data/fileProcessing'
import {
  KNOWLEDGE_ITEM_ERROR_INDEXING_INTERRUPTED,
  DEFAULT_KNOWLEDGE_ADD_CONFLICT_STRATEGY,
  INDEXABLE_KNOWLEDGE_ITEM_TYPES,
  type KnowledgeAddConflictStrategy,
  type KnowledgeAddItemInput,
  type KnowledgeAddResult,
  type KnowledgeBase,
  type KnowledgeItem,
  type UpdateKnowledgeBase,
} from '@shared/data/knowledge'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../core/application'
import { type ContextLogger, loggerService } from '../core/logger'
import { shareThread } from '../core/shareThread'
import { knowledgeBaseService } from '../data/knowledge/KnowledgeBaseService'
import { knowledgeItemService } from '../data/knowledge/KnowledgeItemService'
import { exists } from '../files/fileOperations'
import { resolveKnowledgeAddConflicts, StagedItems } from './addItems'
import { assertBaseCanRunRuntimeOperation } from './baseState'
import {
  findLeftoverWork,
  getKnowledgeBaseFilePath,
  getProcessedMarkdownRelativePath,
  needsProcessedArtifactReservation,
} from './files/layout'
import { collectReservedPathsOfBase } from './files/reservedPaths'
import {
  cancelActiveKnowledgeJobs,
  enqueueKnowledgeJob,
  getItemsOfWaitingJobs,
  knowledgeJobOptions,
  knowledgeLockManager,
} from './jobs/knowledgeJobs'
import { assertNothingBusy, assertSubtreesCanReindex, purgeKnowledgeSubtreeWithinLock } from './purge'

const logger = loggerService.withContext('KnowledgeIngestionService')

/** Between two looks at a conversion. */
const FILE_PROCESSING_CHECK_DELAY_MS = 2000
const LONGEST_CHECK_DELAY_MS = 15_000
const ROOTS_PER_JOB = 1000

/**
 * Takes in what is added to the bases, and starts and stops the work on it. An item is created first and read by jobs
 * later; all that changes files and rows of a base happens under its lock.
 */
export class KnowledgeIngestionService {
  // ---- adding -----------------------------------------------------------------------------------------

  async addItems(
    baseId: string,
    requests: readonly KnowledgeAddItemInput[],
    strategy: KnowledgeAddConflictStrategy = DEFAULT_KNOWLEDGE_ADD_CONFLICT_STRATEGY,
  ): Promise<KnowledgeAddResult> {
    const base = assertBaseCanRunRuntimeOperation(baseId, 'addItems')
    if (requests.length === 0) return { status: 'added' }
    const findConflicts = () =>
      resolveKnowledgeAddConflicts(requests, knowledgeItemService.getRootItemsByBaseId(baseId))
    const { conflicts, existingIds, kept } = findConflicts()
    if (strategy === 'detect' && conflicts.length > 0) return { status: 'conflicts', conflicts }
    const replaces = strategy === 'replace'
    const reason = 'knowledge-add-replace'
    if (replaces && existingIds.length > 0) {
      await cancelActiveKnowledgeJobs(baseId, reason, { rootItemIds: existingIds, onCancelTimeout: 'throw' })
    }

    const accepted = replaces ? kept : requests
    const staged = new StagedItems(base)
    let created: KnowledgeItem[]
    try {
      await staged.copy(accepted)
      created = await knowledgeLockManager.runExclusive(baseId, async () => {
        if (replaces) {
          const roots = findConflicts().existingIds
          const old = knowledgeItemService.getSubtreeItems(baseId, roots, { includeRoots: true })
          await purgeKnowledgeSubtreeWithinLock(base, old, { reason })
        }
        return createItems(baseId, accepted, staged)
      })
    } finally {
      await staged.clear()
    }
    await this.scheduleAll(created, undefined, {
      log: logger,
      message: 'Failed to mark unscheduled knowledge item after addItems scheduling failure',
      what: 'knowledge item',
    })
    return { status: 'added' }
  }

  /** What has got no job when one of them fails says so, and does not wait for ever. */
  async scheduleAll(
    items: readonly KnowledgeItem[],
    parentJobId: string | undefined,
    {
      log,
      message,
      what,
      onScheduled,
    }: { log: ContextLogger; message: string; what: string; onScheduled?: (count: number) => void },
  ): Promise<void> {
    for (const [index, { id, baseId }] of items.entries()) {
      try {
        await shareThread()
        await this.scheduleItem(baseId, id, parentJobId)
        onScheduled?.(index + 1)
      } catch (error) {
        const reason = `Failed to schedule ${what} job: ${getErrorMessage(error)}`
        markUnscheduledKnowledgeItemsFailed(baseId, items.slice(index), reason, log, message)
        throw error
      }
    }
  }

  // ---- jobs of items ----------------------------------------------------------------------------------

  async scheduleItem(baseId: string, itemId: string, parentJobId?: string): Promise<void> {
    const base = knowledgeBaseService.getById(baseId)
    const item = knowledgeItemService.getById(itemId)
    if (item.baseId !== baseId)
      throw new Error(`Knowledge item '${itemId}' does not belong to base '${baseId}'`)
    if (item.status === 'deleting') return
    switch (planKnowledgeItemSource(base, item)) {
      case 'prepare-root':
        enqueueKnowledgeJob('knowledge.prepare-root', { baseId, itemId }, { parentId: parentJobId })
        return
      case 'needsFileProcessing':
        return this.convertFile(base, item, parentJobId)
      case 'index-documents':
        return this.scheduleIndexing(baseId, itemId, parentJobId)
      default:
        knowledgeItemService.updateStatus(itemId, 'failed', { error: 'Unsupported knowledge item type' })
    }
  }

  scheduleIndexing(baseId: string, itemId: string, parentJobId?: string): void {
    enqueueKnowledgeJob('knowledge.index-documents', { baseId, itemId }, { parentId: parentJobId })
  }

  /** Later ones come after a longer while: what takes minutes need not be looked at every other second. */
  scheduleFileProcessingCheck(
    baseId: string,
    itemId: string,
    fileProcessingJobId: string,
    {
      parentJobId,
      ...check
    }: { pollRound: number; firstScheduledAt: number; processedRelativePath: string; parentJobId?: string },
  ): void {
    const delay = Math.min(FILE_PROCESSING_CHECK_DELAY_MS * (1 + check.pollRound / 4), LONGEST_CHECK_DELAY_MS)
    enqueueKnowledgeJob(
      'knowledge.check-file-processing-result',
      { baseId, itemId, fileProcessingJobId, ...check },
      { parentId: parentJobId, scheduledAt: Date.now() + delay },
    )
  }

  private async convertFile(base: KnowledgeBase, item: KnowledgeItem, parentJobId?: string): Promise<void> {
    if (item.type !== 'file') {
      throw new Error(`File processing source plan produced for non-file item: ${item.id}`)
    }
    const { fileProcessorId } = base
    if (!isFileProcessorId(fileProcessorId)) {
      throw new Error(`Unknown document processor of knowledge base '${base.id}': ${fileProcessorId}`)
    }
    const { relativePath } = item.data
    const processedRelativePath = getProcessedMarkdownRelativePath(relativePath)
    const target = getKnowledgeBaseFilePath(base.id, processedRelativePath)
    // What nobody holds was left behind, and is written anew.
    if (await exists(target)) {
      const others = collectReservedPathsOfBase(base.id, { without: new Set([item.id]) })
      if (others.has(processedRelativePath)) {
        throw new Error(`Knowledge file already exists: ${processedRelativePath}`)
      }
    }
    const processing = application.get('FileProcessingService')
    const { id: jobId } = await processing.startJob(
      {
        feature: 'document_to_markdown',
        file: createFilePathHandle(getKnowledgeBaseFilePath(base.id, relativePath)),
        output: { kind: 'path', path: target },
        context: { dataId: item.id },
        processorId: fileProcessorId,
      },
      // One that goes on after a restart is waited for, and not paid twice.
      { parentId: parentJobId, idempotencyKey: `knowledge-conversion:${item.id}:${fileProcessorId}` },
    )
    try {
      this.scheduleFileProcessingCheck(base.id, item.id, jobId, {
        pollRound: 0,
        firstScheduledAt: Date.now(),
        processedRelativePath,
        parentJobId: parentJobId ?? jobId,
      })
    } catch (error) {
      await application
        .get('JobManager')
        .cancel(jobId, 'knowledge-file-processing-check-enqueue-failed')
        .catch((failure: unknown) =>
          logger.warn('Failed to cancel file-processing job after check enqueue failure', { jobId }, failure),
        )
      throw error
    }
  }

  // ---- deleting and indexing anew ---------------------------------------------------------------------

  /** From here on it is final, whatever happens to the program; the work itself is the job's. */
  async deleteItems(baseId: string, itemIds: readonly string[]): Promise<void> {
    const rootItemIds = knowledgeItemService.getOutermostSelectedItemIds(baseId, itemIds)
    if (rootItemIds.length === 0) return
    knowledgeBaseService.getById(baseId)
    await knowledgeLockManager.runExclusive(baseId, () => {
      application.get('DbService').withWriteTx((tx) => {
        knowledgeItemService.setSubtreeStatusTx(tx, baseId, rootItemIds, 'deleting')
        const input = { baseId, rootItemIds }
        const options = knowledgeJobOptions('knowledge.delete-subtree', input)
        application.get('JobManager').enqueueTx(tx, 'knowledge.delete-subtree', input, options)
      })
    })
  }

  async reindexItems(baseId: string, itemIds: readonly string[]): Promise<void> {
    assertBaseCanRunRuntimeOperation(baseId, 'reindexItems')
    const rootItemIds = knowledgeItemService.getOutermostSelectedItemIds(baseId, itemIds)
    if (rootItemIds.length === 0) return
    await assertSubtreesCanReindex(baseId, rootItemIds)
    reindexLater(baseId, rootItemIds)
  }

  /** The texts stay as they are: only their vectors are missing, and no folder has to be read again for them. */
  async enableEmbeddingModel(baseId: string, patch: UpdateKnowledgeBase): Promise<KnowledgeBase> {
    const items = knowledgeItemService.getItemsByBaseId(baseId)
    if (items.length > 0) {
      assertBaseCanRunRuntimeOperation(baseId, 'enableEmbeddingModel')
      assertNothingBusy(items)
    }
    const base = knowledgeBaseService.update(baseId, patch, { allowEmbeddingModelBackfill: true })
    const leaves = items.filter(({ type }) =>
      (INDEXABLE_KNOWLEDGE_ITEM_TYPES as readonly string[]).includes(type),
    )
    for (let at = 0; at < leaves.length; at += ROOTS_PER_JOB) {
      const rootItemIds = leaves.slice(at, at + ROOTS_PER_JOB).map(({ id }) => id)
      reindexLater(baseId, rootItemIds)
    }
    return base
  }

  // ---- after a start ----------------------------------------------------------------------------------

  recoverInterruptedItems(): void {
    try {
      const count = knowledgeItemService.failInterruptedItems(
        KNOWLEDGE_ITEM_ERROR_INDEXING_INTERRUPTED,
        getItemsOfWaitingJobs(),
      )
      if (count > 0) logger.info('Recovered interrupted knowledge items', { count })
    } catch (error) {
      logger.error('Failed to recover interrupted knowledge items', error)
    }
  }

  /** What was on its way in when the program was killed. */
  removeLeftoverWork(): void {
    for (const folder of findLeftoverWork()) {
      fs.rm(folder, { recursive: true, force: true }).catch((error: unknown) =>
        logger.warn('The copies of an interrupted import stay behind', { folder }, error),
      )
    }
  }

  recoverDeletingItems(): void {
    let groups: { baseId: string; rootItemIds: string[] }[]
    try {
      groups = knowledgeItemService.getDeletingRootGroups()
    } catch (error) {
      logger.error('Failed to scan deleting knowledge items for recovery', error)
      return
    }
    for (const { baseId, rootItemIds: all } of groups) {
      for (let at = 0; at < all.length; at += ROOTS_PER_JOB) {
        const rootItemIds = all.slice(at, at + ROOTS_PER_JOB)
        try {
          enqueueKnowledgeJob('knowledge.delete-subtree', { baseId, rootItemIds })
        } catch (error) {
          logger.error('Failed to enqueue recovered knowledge delete cleanup', { baseId, rootItemIds }, error)
        }
      }
    }
  }
}

async function createItems(
  baseId: string,
  requests: readonly KnowledgeAddItemInput[],
  staged: StagedItems,
): Promise<KnowledgeItem[]> {
  const reserved = collectReservedPathsOfBase(baseId)
  const created: KnowledgeItem[] = []
  // Of one time, they stay in lists in the order in which they were given.
  const createdAt = Date.now()
  try {
    for (const [index, request] of requests.entries()) {
      await shareThread()
      const input = await staged.prepareRuntimeAddItemInput(request, index, reserved)
      created.push(knowledgeItemService.createActive(baseId, input, createdAt))
    }
    return created
  } catch (error) {
    for (const { id: itemId } of created) {
      try {
        knowledgeItemService.delete(itemId)
      } catch (failure) {
        const message = 'Failed to rollback accepted knowledge item after addItems failure'
        logger.error(message, { baseId, itemId, addError: getErrorMessage(error) }, failure)
      }
    }
    await staged.removePlaced().catch((failure: unknown) => {
      logger.warn('Failed to remove the files of a failed addItems', { baseId }, failure)
    })
    throw error
  }
}

/** From now on they are at work, also while the job still waits for its turn. */
function reindexLater(baseId: string, rootItemIds: string[]): void {
  enqueueKnowledgeJob('knowledge.reindex-subtree', { baseId, rootItemIds })
  const roots = rootItemIds.map((id) => knowledgeItemService.getById(id))
  for (const { id } of roots.filter(({ type }) => type === 'directory')) {
    knowledgeItemService.updateStatus(id, 'preparing')
  }
  const leaves = roots.filter(({ type }) => type !== 'directory')
  const leafIds = leaves.map(({ id }) => id)
  if (leafIds.length > 0) knowledgeItemService.setSubtreeStatus(baseId, leafIds, 'processing')
  const folders = leaves.flatMap(({ groupId }) => groupId ?? [])
  knowledgeItemService.reconcileContainers(baseId, [...new Set(folders)])
}

type SourcePlan = 'prepare-root' | 'needsFileProcessing' | 'index-documents' | 'invalid'

function planKnowledgeItemSource(base: KnowledgeBase, item: KnowledgeItem): SourcePlan {
  if (item.type === 'directory') return 'prepare-root'
  if (item.type === 'file') {
    const { relativePath, indexedRelativePath, processedBy } = item.data
    // Conversions cost money or time: one is made again only by a processor that was chosen since.
    const isProcessed = indexedRelativePath && (!processedBy || processedBy === base.fileProcessorId)
    const isWanted = needsProcessedArtifactReservation(base.fileProcessorId, relativePath)
    if (isWanted && !isProcessed) return 'needsFileProcessing'
  }
  return (INDEXABLE_KNOWLEDGE_ITEM_TYPES as readonly string[]).includes(item.type)
    ? 'index-documents'
    : 'invalid'
}

function markUnscheduledKnowledgeItemsFailed(
  baseId: string,
  items: readonly KnowledgeItem[],
  error: string,
  log: ContextLogger,
  message: string,
): void {
  const unrecovered: string[] = []
  for (const { id: itemId } of items) {
    try {
      knowledgeItemService.setSubtreeStatus(baseId, [itemId], 'failed', { error })
    } catch (failure) {
      unrecovered.push(itemId)
      log.error(message, { baseId, itemId, schedulingError: error }, failure)
    }
  }
  if (unrecovered.length === 0) return
  throw new Error(
    `Failed to mark unscheduled knowledge items failed; unrecovered item ids: ${unrecovered.join(', ')}`,
  )
}
