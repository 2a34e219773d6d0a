import path from 'node:path'

import {
  getKnowledgeItemDisplayTitle,
  INDEXABLE_KNOWLEDGE_ITEM_TYPES,
  type KnowledgeBase,
  type KnowledgeItem,
  NO_TEXT_ERROR,
} from '@shared/data/knowledge'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { knowledgeBaseService } from '../../data/knowledge/KnowledgeBaseService'
import { knowledgeItemService } from '../../data/knowledge/KnowledgeItemService'
import { DocumentError, isDocument } from '../../files/documents/readDocument'
import type { JobContext, JobHandler } from '../../services/jobs/jobHandler'
import { deriveConceptId } from '../concepts'
import { embedKnowledgeTexts, isCompletedVectorKnowledgeBase } from '../embedding'
import { needsProcessedArtifactReservation, type ReservedPaths } from '../files/layout'
import { loadKnowledgeItemDocuments } from '../files/loadDocuments'
import { collectReservedPathsOfBase } from '../files/reservedPaths'
import { captureNoteSnapshotFile, captureUrlSnapshotFile } from '../files/snapshots'
import { fetchKnowledgeWebPage } from '../files/webPage'
import { refineLocalEmbeddingChunks } from './refineLocalEmbeddingChunks'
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

const logger = loggerService.withContext('IndexDocumentsJob')

/** Texts in one request to the model. */
const EMBEDDING_PROGRESS_BATCH_SIZE = 32
const EMBEDDING_PROGRESS_LINGER_TTL_MS = 10_000

const embeddingProgressCacheKey = (itemId: string) => `knowledge.embedding_progress.${itemId}` as const

type Job = JobContext<KnowledgeItemPayload>
/** The text of an item in pieces, each with the hash by which its vector is found. */
type Material = Awaited<ReturnType<typeof chunk>>

/** One item: read, cut into pieces, turned into vectors as far as the base doesn't have them, and written. */
export const indexDocumentsJobHandler: JobHandler<KnowledgeItemPayload> = {
  ...knowledgeQueue,
  recovery: 'abandon',
  defaultRetryPolicy: { maxAttempts: 3, backoff: 'exponential', baseDelayMs: 1000, maxDelayMs: 30_000 },
  defaultTimeoutMs: 1_800_000,
  onSettled: markKnowledgeItemFailedOnSettled(logger, 'Failed to flip knowledge item to failed in onSettled'),

  async execute(job) {
    const { signal } = job
    signal.throwIfAborted()
    const input = loadInputOrSkip(job)
    if (!input) return
    const { base } = input
    const report = (progress: number, stage: string, currentFile = 0) =>
      reportKnowledgeProgress(job, progress, stage, { currentFile, totalFiles: 1 })

    report(0, 'reading')
    knowledgeItemService.updateStatus(input.item.id, 'reading')
    const item = await ensureSnapshot(input.item, signal)
    const material = await readMaterial(base, item, signal)
    if (!material) return

    report(40, 'embedding')
    knowledgeItemService.updateStatus(item.id, 'embedding')
    const cache = application.get('CacheService')
    const key = embeddingProgressCacheKey(item.id)
    cache.deleteShared(key)
    try {
      await embedMissingTexts(base, item, material, signal)
      report(80, 'writing')
      await writeItemMaterial(job, base, item, material)
      report(100, 'done', 1)
    } finally {
      const progress = cache.getShared(key)
      if (progress !== undefined) cache.setShared(key, progress, EMBEDDING_PROGRESS_LINGER_TTL_MS)
    }
  },
}

function loadInputOrSkip(job: Job): { base: KnowledgeBase; item: KnowledgeItem } | undefined {
  const { baseId, itemId } = job.input
  const details = { baseId, itemId, jobId: job.jobId }
  const skip = (stage: string) => {
    reportKnowledgeProgress(job, 100, stage, { currentFile: 1, totalFiles: 1 })
    return undefined
  }
  const found = loadLiveInput(job.input)
  if ('skip' in found) {
    logger.info(`Skipping index-documents for ${describeSkip(found.skip)}`, details)
    return skip(found.skip)
  }
  const { item } = found
  if (!isIndexableKnowledgeItem(item)) {
    throw new Error(
      `indexDocumentsJobHandler received non-leaf knowledge item: id=${itemId} type=${item.type}`,
    )
  }
  return item.status === 'completed' ? skip('already-completed') : found
}

export const isIndexableKnowledgeItem = ({ type }: KnowledgeItem): boolean =>
  (INDEXABLE_KNOWLEDGE_ITEM_TYPES as readonly string[]).includes(type)

// ---- reading --------------------------------------------------------------------------------------------

/** Notes and web pages are read from a file of the base, as it was when they were first indexed. */
async function ensureSnapshot(item: KnowledgeItem, signal: AbortSignal): Promise<KnowledgeItem> {
  const capture = await produceSnapshot(item, signal)
  if (!capture) return item
  return knowledgeLockManager.runExclusive(item.baseId, async () => {
    const current = knowledgeItemService.getById(item.id)
    // Another run was here first.
    if (current.type !== item.type || current.data.relativePath) return current
    const relativePath = await capture(collectReservedPathsOfBase(item.baseId))
    return knowledgeItemService.updateSnapshotRelativePath(item.id, item.type as 'url' | 'note', relativePath)
  })
}

async function produceSnapshot(
  { baseId, type, data }: KnowledgeItem,
  signal: AbortSignal,
): Promise<((reserved: ReservedPaths) => Promise<string>) | undefined> {
  if (data.relativePath) return undefined
  if (type === 'url') {
    const { title, markdown } = await fetchKnowledgeWebPage(data.url, signal)
    if (!markdown) throw new Error(`Knowledge URL returned empty markdown: ${data.url}`)
    return (reserved) => captureUrlSnapshotFile(baseId, data.url, markdown, reserved, title)
  }
  if (type !== 'note') return undefined
  if (!data.content.trim()) throw new Error(`Knowledge note has empty content: ${data.source}`)
  return (reserved) => captureNoteSnapshotFile(baseId, data.source, data.content, reserved)
}

/** Nothing for a file that can't be read: it has failed then, and would fail again. */
async function readMaterial(
  base: KnowledgeBase,
  item: KnowledgeItem,
  signal: AbortSignal,
): Promise<Material | undefined> {
  try {
    const documents = await loadKnowledgeItemDocuments(item, signal)
    const material = await refineLocalEmbeddingChunks(base, await chunk(base, documents), signal)
    if (material.chunks.length > 0 || isPlainTextInFolder(item)) return material
    throw new DocumentError('empty')
  } catch (error) {
    if (!(error instanceof DocumentError)) throw error
    const reason = explain(error, base, item)
    logger.warn('A knowledge item gives no text', { baseId: base.id, itemId: item.id, fault: error.fault })
    // A conversion without words is worth nothing, and another processor may do better.
    if (item.type === 'file' && item.data.processedBy)
      knowledgeItemService.updateIndexedRelativePath(item.id, undefined)
    knowledgeItemService.updateStatus(item.id, 'failed', { error: reason })
    return undefined
  }
}

/** Folders often have empty ones, for which nobody must do anything. */
const isPlainTextInFolder = ({ groupId, type, data }: KnowledgeItem): boolean =>
  groupId !== null && type === 'file' && !isDocument(path.extname(data.relativePath).slice(1).toLowerCase())

const chunk = (base: KnowledgeBase, documents: readonly { text: string }[]) =>
  application.get('KnowledgeVectorStoreService').chunk(
    {
      chunkSize: base.chunkSize,
      chunkOverlap: base.chunkOverlap,
      chunkStrategy: base.chunkStrategy,
      chunkSeparator: base.chunkSeparator,
    },
    documents,
  )

function explain({ fault, message }: DocumentError, base: KnowledgeBase, item: KnowledgeItem): string {
  const name = getKnowledgeItemDisplayTitle(item)
  if (fault !== 'empty') return `${name}: ${message}`
  const isConvertible =
    item.type === 'file' && needsProcessedArtifactReservation('any', item.data.relativePath)
  if (!isConvertible) return `${name}: ${NO_TEXT_ERROR}`
  const hint = base.fileProcessorId
    ? 'Choose another document processor in the settings of this knowledge base, then index the file anew.'
    : 'Its pages may be pictures: choose a document processor in the settings of this knowledge base, then index the file anew.'
  return `${name}: ${NO_TEXT_ERROR} ${hint}`
}

// ---- writing --------------------------------------------------------------------------------------------

/** What the base has vectors for already, from whichever item, isn't paid for again. */
async function embedMissingTexts(
  base: KnowledgeBase,
  { id }: KnowledgeItem,
  { chunks }: Material,
  signal: AbortSignal,
): Promise<void> {
  signal.throwIfAborted()
  if (!isCompletedVectorKnowledgeBase(base)) return
  const texts = new Map(chunks.map(({ hash, text }) => [hash, text]))
  const store = await knowledgeLockManager.runExclusive(base.id, () => {
    // A base that was deleted meanwhile must not get a directory again.
    knowledgeBaseService.getById(base.id)
    return application.get('KnowledgeVectorStoreService').getIndexStore(base)
  })
  const existing = await store.listExistingEmbeddingHashes([...texts.keys()])
  const missing = [...texts].filter(([hash]) => !existing.has(hash))
  if (missing.length === 0) return

  const cache = application.get('CacheService')
  cache.setShared(embeddingProgressCacheKey(id), 0)
  for (let done = 0; done < missing.length;) {
    signal.throwIfAborted()
    const batch = missing.slice(done, done + EMBEDDING_PROGRESS_BATCH_SIZE)
    const values = batch.map(([, text]) => text)
    const vectors = await embedKnowledgeTexts(base, values, signal)
    // At once: a run that breaks off later has not been paid for nothing.
    await store.addEmbeddings(batch.map(([hash], at) => ({ embeddingTextHash: hash, vector: vectors[at]! })))
    done += batch.length
    cache.setShared(embeddingProgressCacheKey(id), Math.round((done / missing.length) * 100))
  }
}

async function writeItemMaterial(
  { signal, jobId }: Job,
  base: KnowledgeBase,
  item: KnowledgeItem,
  { contentText, chunks }: Material,
): Promise<void> {
  await knowledgeLockManager.runExclusive(base.id, async () => {
    signal.throwIfAborted()
    const live = resolveLiveKnowledgeItem(item.id)
    if ('skip' in live) {
      const details = { baseId: base.id, itemId: item.id, jobId }
      return logger.info('Skipping material rebuild for deleting item', details)
    }
    const store = await application.get('KnowledgeVectorStoreService').getIndexStore(base)
    await store.rebuildMaterial(item.id, {
      material: { relativePath: toMaterialRelativePath(item) },
      content: { text: contentText },
      units: chunks.map(({ unitIndex, charStart, charEnd }) => ({
        unitType: 'chunk',
        unitIndex,
        charStart,
        charEnd,
      })),
      usesEmbeddings: isCompletedVectorKnowledgeBase(base),
      embeddings: [],
    })
    knowledgeItemService.updateStatus(item.id, 'completed')
  })
}

function toMaterialRelativePath(item: KnowledgeItem): string {
  const relativePath = deriveConceptId(item)
  if (relativePath) return relativePath
  throw new Error(`Knowledge item '${item.id}' has no file in its base`)
}
