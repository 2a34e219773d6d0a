import { hashWithSize } from '../../core/atomicFiles/contentHash'
import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { fileEntryService } from '../../data/file/FileEntryService'
import type { JobContext, JobHandler } from '../../services/jobs/jobHandler'
import { isMissing } from '../pathGuards'
import { resolvePhysicalPath } from './blobs'
import { contentWriteLock } from './contentCommit'

const logger = loggerService.withContext('FileManager')

const BATCH_SIZE = 100

export const HASH_BACKFILL_JOB = 'file.contenthash-backfill'

interface BackfillSummary {
  total: number
  hashed: number
  skippedOrphan: number
  failedIo: number
}

/** Looks up size and hash where a write was interrupted, or where they can no longer be trusted. */
export const hashBackfillHandler: JobHandler = {
  recovery: 'singleton',
  defaultConcurrency: 1,
  defaultTimeoutMs: 30 * 60 * 1000,
  execute: backfillContentHashes,
}

async function backfillContentHashes({
  signal,
  reportProgress,
  logger: jobLogger,
}: JobContext): Promise<BackfillSummary> {
  const total = fileEntryService.countInternalMissingContentHash()
  const summary = { total, hashed: 0, skippedOrphan: 0, failedIo: 0 }
  let processed = 0
  let lastId: string | null = null
  for (;;) {
    signal.throwIfAborted()
    const entries = fileEntryService.findInternalMissingContentHash(lastId, BATCH_SIZE)
    if (entries.length === 0) break
    for (const entry of entries) {
      signal.throwIfAborted()
      // No write may replace the bytes while they are being hashed.
      await contentWriteLock.runExclusive(entry.id, async () => {
        let content
        try {
          content = await hashWithSize(resolvePhysicalPath(entry), signal)
        } catch (error) {
          signal.throwIfAborted()
          const isOrphan = isMissing(error)
          summary[isOrphan ? 'skippedOrphan' : 'failedIo'] += 1
          if (isOrphan) {
            jobLogger.warn('contentHash backfill: skipped orphan entry (blob missing)', { id: entry.id })
          } else {
            const message = 'contentHash backfill: blob hash failed (IO/permission)'
            jobLogger.error(message, { id: entry.id }, error as Error)
          }
          return
        }
        if (fileEntryService.repairInternalContentMetadataIfUnknown(entry.id, content)) {
          summary.hashed += 1
        } else if (!fileEntryService.findById(entry.id)) {
          summary.skippedOrphan += 1
          const message = 'contentHash backfill: entry vanished before persist (concurrent delete)'
          jobLogger.warn(message, { id: entry.id })
        }
      })
      processed += 1
    }
    lastId = entries.at(-1)!.id
    const progress = Math.min(99, Math.floor((processed / Math.max(total, 1)) * 100))
    reportProgress(progress, { stage: 'hashing', processed, total })
  }
  reportProgress(100, { stage: 'done', ...summary })
  if (total > 0) {
    const isComplete = summary.failedIo === 0
    if (isComplete) jobLogger.info('contentHash backfill complete', summary)
    else jobLogger.warn('contentHash backfill complete with IO failures', summary)
  }
  return summary
}

export function enqueueHashBackfill(): void {
  try {
    const count = fileEntryService.countInternalMissingContentHash()
    if (count === 0) return
    const idempotencyKey = HASH_BACKFILL_JOB
    application.get('JobManager').enqueue(HASH_BACKFILL_JOB, {}, { idempotencyKey })
    logger.info('contentHash backfill: enqueued', { count })
  } catch (error) {
    logger.warn('contentHash backfill: failed to enqueue at startup', error as Error)
  }
}
