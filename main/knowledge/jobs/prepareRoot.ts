import fs from 'node:fs/promises'
import path from 'node:path'

import { EMPTY_DIRECTORY_ERROR, type KnowledgeBase, type KnowledgeItem } from '@shared/data/knowledge'

import { application } from '../../core/application'
import { untilFree } from '../../core/atomicFiles/heldFiles'
import { loggerService } from '../../core/logger'
import { shareThread } from '../../core/shareThread'
import { knowledgeItemService } from '../../data/knowledge/KnowledgeItemService'
import type { JobContext, JobHandler } from '../../services/jobs/jobHandler'
import { copyTree, type FolderTreeNode, keepSupportedFiles, readDirectoryTree } from '../files/folderTree'
import {
  assertSafeKnowledgeRelativePath,
  getKnowledgeBaseFilePath,
  getKnowledgeWorkPath,
  nextFreeKnowledgeRelativePath,
} from '../files/layout'
import { collectReservedPathsOfBase } from '../files/reservedPaths'
import type { KnowledgeIngestionService } from '../KnowledgeIngestionService'
import { purgeKnowledgeSubtreeWithinLock } from '../purge'
import {
  type KnowledgeItemPayload,
  knowledgeLockManager,
  knowledgeQueue,
  markKnowledgeItemFailedOnSettled,
  reportKnowledgeProgress,
  describeSkip,
  loadLiveInput,
  resolveLiveKnowledgeItem,
} from './knowledgeJobs'

const logger = loggerService.withContext('PrepareRootJob')

const DIRECTORY_COPY_PROGRESS_LINGER_TTL_MS = 10_000

const directoryCopyProgressCacheKey = (itemId: string) => `knowledge.copy_progress.${itemId}` as const

type Job = JobContext<KnowledgeItemPayload>
type Directory = Extract<KnowledgeItem, { type: 'directory' }>

/**
 * A folder becomes a tree of items with copies of its files. The folder is read and copied first; only then does what
 * an earlier run has left make room, so that a drive that isn't there costs nobody what is indexed already.
 */
export const createPrepareRootJobHandler = (
  ingestion: KnowledgeIngestionService,
): JobHandler<KnowledgeItemPayload> => ({
  ...knowledgeQueue,
  recovery: 'abandon',
  defaultRetryPolicy: { maxAttempts: 3, backoff: 'exponential', baseDelayMs: 2000, maxDelayMs: 60_000 },
  defaultTimeoutMs: 600_000,
  onSettled: markKnowledgeItemFailedOnSettled(
    logger,
    'Failed to flip knowledge container to failed in onSettled',
  ),

  async execute(job) {
    const { jobId, input } = job
    const { baseId, itemId } = input
    job.signal.throwIfAborted()
    const found = loadPrepareRootItemOrSkip(job)
    if (!found) return
    const cache = application.get('CacheService')
    const key = directoryCopyProgressCacheKey(itemId)
    cache.deleteShared(key)
    const work = getKnowledgeWorkPath(baseId, `folder-${jobId}`)
    try {
      reportKnowledgeProgress(job, 0, 'scanning')
      const leaves = await expandDirectory(job, found.base, found.item, work)
      await enqueueLeafItems(job, ingestion, leaves)
    } finally {
      const progress = cache.getShared(key)
      if (progress !== undefined) cache.setShared(key, progress, DIRECTORY_COPY_PROGRESS_LINGER_TTL_MS)
      await fs.rm(work, { recursive: true, force: true })
    }
  },
})

function loadPrepareRootItemOrSkip(job: Job): { base: KnowledgeBase; item: Directory } | undefined {
  const { baseId, itemId } = job.input
  const found = loadLiveInput(job.input)
  if ('skip' in found) {
    const details = { baseId, itemId, jobId: job.jobId }
    logger.info(`Skipping prepare-root for ${describeSkip(found.skip)}`, details)
    reportKnowledgeProgress(job, 100, found.skip)
    return undefined
  }
  const { base, item } = found
  if (item.type === 'directory') return { base, item }
  throw new Error(`Knowledge item '${itemId}' must be type 'directory', received '${item.type}'`)
}

/** Gives the items that are to be read now. */
async function expandDirectory(
  job: Job,
  base: KnowledgeBase,
  item: Directory,
  work: string,
): Promise<KnowledgeItem[]> {
  const { signal } = job
  const { source } = item.data
  const tree = keepSupportedFiles(await readDirectoryTree(source, signal))
  if (!tree) {
    logger.warn('Directory expansion produced no indexable files', {
      baseId: base.id,
      itemId: item.id,
      source,
    })
    knowledgeItemService.updateStatus(item.id, 'failed', { error: EMPTY_DIRECTORY_ERROR })
    return []
  }
  const cache = application.get('CacheService')
  await copyTree(tree, work, signal, (percentage) => {
    cache.setShared(directoryCopyProgressCacheKey(item.id), percentage)
    reportKnowledgeProgress(job, Math.round(percentage / 2), 'copying')
  })
  return knowledgeLockManager.runExclusive(base.id, async () => {
    signal.throwIfAborted()
    const live = resolveLiveKnowledgeItem(item.id)
    if ('skip' in live) {
      const what = live.skip === 'deleting' ? 'deleting' : 'missing'
      logger.info(`Skipping prepare-root for ${what} item before expansion`, {
        ...job.input,
        jobId: job.jobId,
      })
      reportKnowledgeProgress(job, 100, live.skip)
      return []
    }
    const prefix = await takePlaceOfEarlierExpansion(base, live as Directory, work)
    const leaves = await createDirectoryChildren(base.id, item.id, prefix, tree.children, signal, Date.now())
    knowledgeItemService.updateStatus(item.id, 'processing')
    return leaves
  })
}

/** In the lock of the base. Gives the name of the folder in the base. */
async function takePlaceOfEarlierExpansion(
  base: KnowledgeBase,
  item: Directory,
  work: string,
): Promise<string> {
  const earlier = knowledgeItemService.getSubtreeItems(base.id, [item.id])
  const own = new Set([item.id, ...earlier.map(({ id }) => id)])
  const reserved = collectReservedPathsOfBase(base.id, { without: own }).getTopLevelNames()
  const prefix = chooseDirectoryPathPrefix(item, reserved.has)
  // The texts are mostly the same, and their vectors are paid for.
  await purgeKnowledgeSubtreeWithinLock(
    base,
    earlier.filter(({ status }) => status !== 'deleting'),
    { reason: 'knowledge-prepare-root', keepVectors: true },
  )
  const target = getKnowledgeBaseFilePath(base.id, prefix)
  for (const old of new Set([item.data.relativePath, prefix])) {
    if (old)
      await fs.rm(getKnowledgeBaseFilePath(base.id, old), { recursive: true, force: true, maxRetries: 3 })
  }
  knowledgeItemService.updateDirectoryRelativePath(item.id, prefix)
  await untilFree(() => fs.rename(work, target))
  return prefix
}

function chooseDirectoryPathPrefix({ data }: Directory, isTaken: (name: string) => boolean): string {
  const folder = path.resolve(data.source)
  // The root of a drive has no name but its letter.
  const wanted = path.basename(folder) || folder.replace(/[:\\/]/g, '') || 'root'
  const prefix = nextFreeKnowledgeRelativePath(wanted, (name) => !isTaken(name), false)
  assertSafeKnowledgeRelativePath(prefix)
  return prefix
}

/** Depth first; gives the files in the order in which they were created. Lists show it too, being of one time. */
async function createDirectoryChildren(
  baseId: string,
  parentId: string,
  prefix: string,
  nodes: readonly FolderTreeNode[],
  signal: AbortSignal,
  createdAt: number,
): Promise<KnowledgeItem[]> {
  const leaves: KnowledgeItem[] = []
  for (const node of nodes) {
    signal.throwIfAborted()
    await shareThread()
    const source = node.externalPath
    if (node.type === 'file') {
      const data = { source, relativePath: prefix + node.treePath }
      const file = { type: 'file', data, groupId: parentId } as const
      leaves.push(knowledgeItemService.createActive(baseId, file, createdAt))
      continue
    }
    const directory = { type: 'directory', data: { source }, groupId: parentId } as const
    const { id } = knowledgeItemService.createActive(baseId, directory, createdAt)
    leaves.push(...(await createDirectoryChildren(baseId, id, prefix, node.children, signal, createdAt)))
    knowledgeItemService.updateStatus(id, 'processing')
  }
  return leaves
}

async function enqueueLeafItems(
  job: Job,
  ingestion: KnowledgeIngestionService,
  leaves: readonly KnowledgeItem[],
): Promise<void> {
  const totalFiles = leaves.length
  const report = (currentFile: number) =>
    reportKnowledgeProgress(job, 50 + Math.round((currentFile / totalFiles) * 50), 'enqueuing', {
      currentFile,
      totalFiles,
    })
  if (totalFiles > 0) report(0)
  await ingestion.scheduleAll(leaves, job.jobId, {
    log: logger,
    message: 'Failed to mark unscheduled knowledge child item after prepare-root scheduling failure',
    what: 'knowledge child item',
    onScheduled: (count) => {
      job.signal.throwIfAborted()
      report(count)
    },
  })
  reportKnowledgeProgress(job, 100, 'done')
}
