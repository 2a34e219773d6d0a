import { getErrorMessage } from '@shared/utils/errorMessage'

import { loggerService } from '../../core/logger'
import { shareThread } from '../../core/shareThread'
import { knowledgeBaseService } from '../../data/knowledge/KnowledgeBaseService'
import { knowledgeItemService } from '../../data/knowledge/KnowledgeItemService'
import type { JobHandler } from '../../services/jobs/jobHandler'
import { takeChangedSource } from '../files/changedSource'
import type { KnowledgeIngestionService } from '../KnowledgeIngestionService'
import { purgeKnowledgeSubtreeWithinLock, reclaimKnowledgeIndexSpace } from '../purge'
import {
  cancelActiveKnowledgeJobs,
  knowledgeLockManager,
  knowledgeQueue,
  type KnowledgeSubtreePayload,
  markReindexSubtreeFailedOnSettled,
  reportKnowledgeProgress,
  resolveLiveKnowledgeItem,
} from './knowledgeJobs'

const logger = loggerService.withContext('KnowledgeSubtreeJobs')

const subtreeJob = {
  ...knowledgeQueue,
  defaultRetryPolicy: { maxAttempts: 3, backoff: 'exponential', baseDelayMs: 2000, maxDelayMs: 60_000 },
  defaultTimeoutMs: 600_000,
} as const

/** Removes what was marked as being deleted; as long as it doesn't succeed, the rows say what is left to do. */
export const deleteSubtreeJobHandler: JobHandler<KnowledgeSubtreePayload> = {
  ...subtreeJob,
  recovery: 'retry',
  async execute(job) {
    const { jobId, signal, input } = job
    const { baseId, rootItemIds } = input
    signal.throwIfAborted()
    logger.info('Running knowledge delete-subtree cleanup', { baseId, rootItemIds, jobId })
    const findDeleting = () =>
      knowledgeItemService
        .getSubtreeItems(baseId, rootItemIds, { includeRoots: true })
        .filter(({ status }) => status === 'deleting')
    if (findDeleting().length > 0) {
      await cancelActiveKnowledgeJobs(baseId, 'knowledge-delete-subtree', {
        rootItemIds,
        onCancelTimeout: 'throw',
      })
      await knowledgeLockManager.runExclusive(baseId, async () => {
        const base = knowledgeBaseService.getById(baseId)
        await purgeKnowledgeSubtreeWithinLock(base, findDeleting(), { reason: 'knowledge-delete-subtree' })
        await reclaimKnowledgeIndexSpace(base)
      })
    }
    reportKnowledgeProgress(job, 100, 'done')
  },
}

/**
 * Sends items through their jobs once more. What the index holds of them stays until their new texts take its place, so
 * that nothing is lost when they can't be read.
 */
export const createReindexSubtreeJobHandler = (
  ingestion: KnowledgeIngestionService,
): JobHandler<KnowledgeSubtreePayload> => ({
  ...subtreeJob,
  recovery: 'abandon',
  onSettled: markReindexSubtreeFailedOnSettled,
  async execute(job) {
    const { baseId, rootItemIds } = job.input
    for (const [index, id] of rootItemIds.entries()) {
      job.signal.throwIfAborted()
      await shareThread()
      const item = resolveLiveKnowledgeItem(id)
      if ('skip' in item) continue
      knowledgeItemService.updateStatus(id, item.type === 'directory' ? 'preparing' : 'processing')
      try {
        await takeChangedSource(item)
      } catch (error) {
        // The others needn't wait for it.
        knowledgeItemService.updateStatus(id, 'failed', { error: getErrorMessage(error) })
        continue
      }
      await ingestion.scheduleItem(baseId, id, job.jobId)
      reportKnowledgeProgress(job, Math.round(((index + 1) / rootItemIds.length) * 100), 'enqueuing')
    }
    reportKnowledgeProgress(job, 100, 'done')
  },
})
