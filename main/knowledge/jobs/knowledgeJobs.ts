import { ACTIVE_JOB_STATUSES, JOB_ERROR_CODES, type JobSnapshot } from '@shared/data/job'
import {
  KNOWLEDGE_ITEM_ERROR_INDEXING_INTERRUPTED,
  type KnowledgeBase,
  type KnowledgeItem,
} from '@shared/data/knowledge'
import { KeyedMutex } from '@shared/utils/keyedMutex'
import { z } from 'zod'

import { application } from '../../core/application'
import { t } from '../../core/i18n'
import type { ContextLogger } from '../../core/logger'
import { loggerService } from '../../core/logger'
import { knowledgeBaseService } from '../../data/knowledge/KnowledgeBaseService'
import { knowledgeItemService } from '../../data/knowledge/KnowledgeItemService'
import { notifyAbsentUser } from '../../services/desktop/notificationService'
import type { JobContext, JobSettledEvent } from '../../services/jobs/jobHandler'
import { isNotFound } from '../notFound'

const logger = loggerService.withContext('KnowledgeJobs')

/**
 * All work on the contents of a base runs as jobs in the base's own queue: a folder is unfolded, a document converted
 * and waited for, an item indexed, a part of the tree deleted or indexed anew. Whoever changes files, index or rows of
 * a base holds its lock; jobs are cancelled before somebody takes it, never by its holder.
 */

/** By base id. */
export const knowledgeLockManager = new KeyedMutex()

const itemPayload = z.object({ baseId: z.string(), itemId: z.string() })
const subtreePayload = z.object({ baseId: z.string(), rootItemIds: z.array(z.string()) })
const checkPayload = itemPayload.extend({
  fileProcessingJobId: z.string(),
  /** 0 for the first look. */
  pollRound: z.number(),
  /** When the first look was planned. */
  firstScheduledAt: z.number(),
  /** Where the Markdown will be. */
  processedRelativePath: z.string(),
})
export type KnowledgeItemPayload = z.infer<typeof itemPayload>
export type KnowledgeSubtreePayload = z.infer<typeof subtreePayload>
export type FileProcessingCheckPayload = z.infer<typeof checkPayload>

const PAYLOADS = {
  'knowledge.prepare-root': itemPayload,
  'knowledge.index-documents': itemPayload,
  'knowledge.check-file-processing-result': checkPayload,
  'knowledge.delete-subtree': subtreePayload,
  'knowledge.reindex-subtree': subtreePayload,
} as const
type KnowledgeJobType = keyof typeof PAYLOADS
const KNOWLEDGE_JOB_TYPES = Object.keys(PAYLOADS) as KnowledgeJobType[]

const knowledgeQueueName = (baseId: string): string => `knowledge:${baseId}`

/** What the handlers have in common. */
export const knowledgeQueue = {
  defaultQueue: ({ baseId }: { baseId: string }) => knowledgeQueueName(baseId),
  defaultConcurrency: 5,
}

// ---- new jobs -------------------------------------------------------------------------------------------

/** Equal work that has not ended yet is not begun a second time. */
export function enqueueKnowledgeJob<Type extends KnowledgeJobType>(
  type: Type,
  input: z.infer<(typeof PAYLOADS)[Type]>,
  { parentId, scheduledAt }: { parentId?: string; scheduledAt?: number } = {},
): string {
  const options = { ...knowledgeJobOptions(type, input, parentId), parentId, scheduledAt }
  return application.get('JobManager').enqueue(type, input, options).id
}

export function knowledgeJobOptions(type: KnowledgeJobType, input: object, parentId?: string) {
  const { baseId, itemId, rootItemIds, fileProcessingJobId, pollRound } = input as Partial<
    FileProcessingCheckPayload & KnowledgeSubtreePayload
  >
  const about = rootItemIds ? [...rootItemIds].sort() : [itemId, fileProcessingJobId, pollRound]
  const parent = type === 'knowledge.index-documents' ? parentId : undefined
  return {
    queue: knowledgeQueueName(baseId!),
    idempotencyKey: [type, baseId, ...about, parent].filter((part) => part !== undefined).join(':'),
  }
}

export const reportKnowledgeProgress = (
  { reportProgress }: Pick<JobContext, 'reportProgress'>,
  progress: number,
  stage: string,
  details: Record<string, unknown> = {},
): void => reportProgress(progress, { stage, ...details })

// ---- stored jobs ----------------------------------------------------------------------------------------

type NarrowedInput = {
  [Type in KnowledgeJobType]: { type: Type; input: z.infer<(typeof PAYLOADS)[Type]> }
}[KnowledgeJobType]

/** Nothing for jobs of others, and for those that can't be understood. */
function narrowKnowledgeJobInput({
  type,
  input,
}: Pick<JobSnapshot, 'type' | 'input'>): NarrowedInput | undefined {
  if (!Object.hasOwn(PAYLOADS, type)) return undefined
  const { data } = PAYLOADS[type as KnowledgeJobType].safeParse(input)
  return data && ({ type, input: data } as NarrowedInput)
}

function getItemIds(job: Pick<JobSnapshot, 'type' | 'input'>): string[] {
  const input = narrowKnowledgeJobInput(job)?.input
  if (!input) return []
  return 'itemId' in input ? [input.itemId] : input.rootItemIds
}

/** Also those that an earlier process has left: they run in this one. */
export function getItemsOfWaitingJobs(): string[] {
  const manager = application.get('JobManager')
  return manager.list({ status: ['pending', 'delayed'], type: KNOWLEDGE_JOB_TYPES }).flatMap(getItemIds)
}

/** The conversion that a job waits for; it runs in another queue. */
function getLinkedFileProcessingJobIds(
  job: Pick<JobSnapshot, 'type' | 'input'>,
  itemIds?: ReadonlySet<string>,
): string[] {
  const narrowed = narrowKnowledgeJobInput(job)
  if (narrowed?.type !== 'knowledge.check-file-processing-result') return []
  const { itemId, fileProcessingJobId } = narrowed.input
  return !itemIds || itemIds.has(itemId) ? [fileProcessingJobId] : []
}

interface CancelOptions {
  /**
   * Only what works on these items and below them, but no deletion: each takes what the others have left, and none would
   * come back for the rest of a cancelled one.
   */
  rootItemIds?: readonly string[]
  /** "throw": whoever is about to change the same files can't go on beside a job that doesn't end. */
  onCancelTimeout: 'throw' | 'proceed'
}

/** With the conversions that they wait for. Never while holding the lock: the jobs may need it to come to an end. */
export async function cancelActiveKnowledgeJobs(
  baseId: string,
  reason: string,
  { rootItemIds, onCancelTimeout }: CancelOptions,
): Promise<void> {
  let itemIds: Set<string> | undefined
  if (rootItemIds) {
    const items = knowledgeItemService.getSubtreeItems(baseId, rootItemIds, { includeRoots: true })
    if (items.length === 0) return
    itemIds = new Set(items.map(({ id }) => id))
  }
  const manager = application.get('JobManager')
  const jobs = manager.list({
    status: ACTIVE_JOB_STATUSES,
    queue: knowledgeQueueName(baseId),
    type: KNOWLEDGE_JOB_TYPES,
  })
  const ids = new Set([
    ...jobs
      .filter(
        (job) =>
          !itemIds ||
          (job.type !== 'knowledge.delete-subtree' && getItemIds(job).some((id) => itemIds.has(id))),
      )
      .map(({ id }) => id),
    ...jobs.flatMap((job) => getLinkedFileProcessingJobIds(job, itemIds)),
  ])
  await Promise.all(
    Array.from(ids, async (id) => {
      const { outcome } = await manager.cancel(id, reason)
      if (outcome === 'timed-out' && onCancelTimeout === 'throw') {
        throw new Error(`Job ${id} of knowledge base '${baseId}' does not end (${reason}); try again`)
      }
    }),
  )
}

// ---- items of jobs --------------------------------------------------------------------------------------

/** Null for one that is gone, or on its way out. */
export function resolveLiveKnowledgeItem(itemId: string): KnowledgeItem | { skip: 'deleting' | 'item-gone' } {
  try {
    const item = knowledgeItemService.getById(itemId)
    return item.status === 'deleting' ? { skip: 'deleting' } : item
  } catch (error) {
    if (isNotFound(error)) return { skip: 'item-gone' }
    throw error
  }
}

/** What a job on one item works on; it may have gone meanwhile. */
export function loadLiveInput({
  baseId,
  itemId,
}: {
  baseId: string
  itemId: string
}): { base: KnowledgeBase; item: KnowledgeItem } | { skip: 'deleting' | 'item-gone' } {
  const item = resolveLiveKnowledgeItem(itemId)
  if ('skip' in item) return item
  try {
    return { base: knowledgeBaseService.getById(baseId), item }
  } catch (error) {
    if (isNotFound(error)) return { skip: 'item-gone' }
    throw error
  }
}

/** For the log. */
export const describeSkip = (reason: 'deleting' | 'item-gone'): string =>
  reason === 'deleting' ? 'deleting item' : 'missing base or item'

/** For jobs that work on one item: what has failed them has failed the item. */
export const markKnowledgeItemFailedOnSettled =
  (log: ContextLogger, message: string) =>
  (event: JobSettledEvent): void => {
    const narrowed = narrowKnowledgeJobInput(event)
    if (!narrowed || !('itemId' in narrowed.input)) return
    const { baseId, itemId } = narrowed.input
    try {
      const item = resolveLiveKnowledgeItem(itemId)
      if ('skip' in item) return
      if (event.status !== 'completed' && item.status !== 'completed' && !isCutOff(event)) {
        knowledgeItemService.updateStatus(itemId, 'failed', { error: reasonOf(event) })
      }
      if (event.status !== 'cancelled') notifyWhenAllIsRead(baseId)
    } catch (error) {
      log.error(message, { jobId: event.jobId, itemId }, error)
    }
  }

/**
 * By the end of the program. The next start says so of the items at once (`recoverInterruptedItems`); the run itself settles
 * seconds later, when they may be read anew.
 */
const isCutOff = ({ error }: JobSettledEvent): boolean => error?.code === JOB_ERROR_CODES.INTERRUPTED

/** Whoever has added a folder of documents need not watch it. */
function notifyWhenAllIsRead(baseId: string): void {
  const queue = knowledgeQueueName(baseId)
  if (application.get('JobManager').list({ status: ACTIVE_JOB_STATUSES, queue, limit: 1 }).length > 0) return
  const hasFailed = knowledgeItemService.getItemsByBaseId(baseId).some(({ status }) => status === 'failed')
  notifyAbsentUser('knowledge', {
    title: knowledgeBaseService.getById(baseId).name,
    message: hasFailed ? t('notification.documents_failed') : t('notification.documents_read'),
    path: '/app/knowledge',
  })
}

/** What already has a job of its own goes its own way. */
export function markReindexSubtreeFailedOnSettled(event: JobSettledEvent): void {
  const narrowed = narrowKnowledgeJobInput(event)
  if (event.status === 'completed' || isCutOff(event) || narrowed?.type !== 'knowledge.reindex-subtree')
    return
  const { baseId, rootItemIds } = narrowed.input
  try {
    const busy = getRootsWithFollowUpJobs(baseId, event.jobId)
    const error =
      event.status === 'cancelled' ? reasonOf(event) : `Reindex job ${event.status}: ${reasonOf(event)}`
    for (const id of rootItemIds) {
      if (busy.has(id)) continue
      const item = resolveLiveKnowledgeItem(id)
      if ('skip' in item || item.status === 'completed' || item.status === 'failed') continue
      // What lies below a folder still stands as it was.
      knowledgeItemService.updateStatus(id, 'failed', { error })
    }
  } catch (error) {
    const details = { jobId: event.jobId, baseId, rootItemIds }
    logger.error('Failed to flip reindex-subtree targets to failed in onSettled', details, error)
  }
}

function getRootsWithFollowUpJobs(baseId: string, parentId: string): Set<string> {
  const jobs = application
    .get('JobManager')
    .list({ status: ACTIVE_JOB_STATUSES, queue: knowledgeQueueName(baseId), parentId })
  return new Set(jobs.flatMap(getItemIds))
}

const reasonOf = ({ status, error }: JobSettledEvent): string =>
  status === 'cancelled'
    ? KNOWLEDGE_ITEM_ERROR_INDEXING_INTERRUPTED
    : error?.message.trim() || `Job ${status}`
