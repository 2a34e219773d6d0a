import { isTerminalJobStatus, JOB_PROGRESS_KEY_PREFIX, type JobSnapshot } from '@shared/data/job'
import { getKnowledgeItemDisplayTitle, type KnowledgeItem, NO_TEXT_ERROR } from '@shared/data/knowledge'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { z } from 'zod'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { jobService } from '../../data/job/JobService'
import { knowledgeItemService } from '../../data/knowledge/KnowledgeItemService'
import { FileProcessingJobOutputSchema } from '../../files/processing/artifacts'
import type { JobContext, JobHandler } from '../../services/jobs/jobHandler'
import type { KnowledgeIngestionService } from '../KnowledgeIngestionService'
import {
  type FileProcessingCheckPayload,
  knowledgeQueue,
  markKnowledgeItemFailedOnSettled,
  reportKnowledgeProgress,
  resolveLiveKnowledgeItem,
} from './knowledgeJobs'

const logger = loggerService.withContext('FileProcessingCheckJob')

type Job = JobContext<FileProcessingCheckPayload>

/**
 * Looks whether a document has been converted, and plans the next look while it hasn't: a conversion may take longer
 * than any job should run, and outlives a restart.
 */
export const createCheckFileProcessingJobHandler = (
  ingestion: KnowledgeIngestionService,
): JobHandler<FileProcessingCheckPayload> => ({
  ...knowledgeQueue,
  recovery: 'abandon',
  defaultRetryPolicy: { maxAttempts: 3, backoff: 'exponential', baseDelayMs: 1000, maxDelayMs: 30_000 },
  defaultTimeoutMs: 60_000,
  onSettled: markKnowledgeItemFailedOnSettled(logger, 'Failed to flip converted item to failed in onSettled'),

  execute(job) {
    const { baseId, itemId, fileProcessingJobId, pollRound, firstScheduledAt, processedRelativePath } =
      job.input
    job.signal.throwIfAborted()
    const item = loadItemOrSkip(job)
    if (!item) return
    const conversion = jobService.getById(fileProcessingJobId)
    if (!conversion || !isExpectedFileProcessingJob(conversion, itemId)) {
      return markItemFailed(item, 'The conversion of the document is gone. Index the file anew.')
    }
    if (!isTerminalJobStatus(conversion.status)) {
      reportWaitingProgress(job)
      ingestion.scheduleFileProcessingCheck(baseId, itemId, fileProcessingJobId, {
        pollRound: pollRound + 1,
        firstScheduledAt,
        processedRelativePath,
        parentJobId: fileProcessingJobId,
      })
      return
    }
    if (conversion.status !== 'completed') {
      return markItemFailed(item, conversion.error?.message ?? `The conversion was ${conversion.status}.`)
    }
    if (!isCompletedMarkdownArtifact(conversion)) {
      return markItemFailed(item, `${NO_TEXT_ERROR} The document processor gave none.`)
    }
    const { processorId } = conversion.input as { processorId: string }
    knowledgeItemService.updateIndexedRelativePath(itemId, processedRelativePath, processorId)
    ingestion.scheduleIndexing(baseId, itemId, fileProcessingJobId)
  },
})

function loadItemOrSkip({ jobId, input }: Job): KnowledgeItem | undefined {
  const { baseId, itemId } = input
  const item = resolveLiveKnowledgeItem(itemId)
  if ('skip' in item) {
    const what = item.skip === 'deleting' ? 'deleting' : 'missing'
    logger.info(`Skipping file-processing check for ${what} item`, { baseId, itemId, jobId })
    return undefined
  }
  if (item.baseId === baseId) return item
  throw new Error(`Knowledge item '${itemId}' does not belong to base '${baseId}'`)
}

function reportWaitingProgress(job: Job): void {
  const { fileProcessingJobId, pollRound } = job.input
  const entry = application.get('CacheService').getShared(`${JOB_PROGRESS_KEY_PREFIX}${fileProcessingJobId}`)
  reportKnowledgeProgress(job, entry?.progress ?? 0, 'waiting', {
    pollRound,
    ...(entry && { fileProcessingJobId, fileProcessing: entry }),
  })
}

const conversionInput = z.looseObject({
  feature: z.literal('document_to_markdown'),
  context: z.looseObject({ dataId: z.string() }),
  output: z.looseObject({ kind: z.literal('path') }),
})

function isExpectedFileProcessingJob({ type, input }: JobSnapshot, itemId: string): boolean {
  if (type !== 'file-processing.background' && type !== 'file-processing.remote-poll') return false
  return conversionInput.safeParse(input).data?.context.dataId === itemId
}

function isCompletedMarkdownArtifact({ id, output }: JobSnapshot): boolean {
  try {
    return FileProcessingJobOutputSchema.parse(output).artifact.kind === 'file'
  } catch (error) {
    const details = { jobId: id, error: getErrorMessage(error) }
    logger.warn('Invalid file-processing result for knowledge item', details)
    return false
  }
}

function markItemFailed(item: KnowledgeItem, reason: string): void {
  const error = `${getKnowledgeItemDisplayTitle(item)}: ${reason}`
  knowledgeItemService.updateStatus(item.id, 'failed', { error })
}
