import type { FileEntry } from '@shared/data/file'

import { loggerService } from '../../core/logger'
import { fileEntryService } from '../../data/file/FileEntryService'
import { fileRefService } from '../../data/file/FileRefService'
import { cleanupDeletedEntry, deleteEntryTx } from './changeEntries'
import type { DanglingCache } from './DanglingCache'
import { hasPendingRestore } from './pendingRestore'

const logger = loggerService.withContext('FileManager')

/** The files of a message that isn't sent yet have no reference either. */
const ENTRY_CLEANUP_GRACE_MS = 24 * 60 * 60 * 1000
const MOST_AT_ONCE = 100

export interface EntryCleanupReport {
  outcome: 'completed' | 'skipped' | 'failed'
  candidates: number
  deleted: number
  skippedRefsReappeared: number
  gonePinned: number
  failed: number
  unlinkFailures: number
  durationMs: number
  errorMessage?: string
}

/** Deletes files that were kept only as long as something refers to them, when nothing does any more. */
export async function runEntryCleanup(
  dangling: DanglingCache,
  graceMs = ENTRY_CLEANUP_GRACE_MS,
): Promise<EntryCleanupReport> {
  const started = performance.now()
  const counts = {
    candidates: 0,
    deleted: 0,
    skippedRefsReappeared: 0,
    gonePinned: 0,
    failed: 0,
    unlinkFailures: 0,
  }
  const end = (outcome: EntryCleanupReport['outcome'], error?: unknown): EntryCleanupReport => {
    const report = {
      outcome,
      ...counts,
      durationMs: performance.now() - started,
      ...(error !== undefined && { errorMessage: (error as Error).message }),
    }
    const details = { event: 'file-entry-cleanup', ...report }
    if (outcome === 'failed') logger.error('file-entry-cleanup', details, error as Error)
    else logger.info('file-entry-cleanup', details)
    return report
  }

  if (hasPendingRestore()) return end('skipped')
  let candidates: FileEntry[]
  try {
    candidates = fileEntryService.findCleanupCandidates({ graceMs, limit: MOST_AT_ONCE })
  } catch (error) {
    return end('failed', error)
  }
  counts.candidates = candidates.length
  for (const { id } of candidates) {
    try {
      const result = deleteIfUnused(id)
      if (typeof result === 'string') {
        counts[result] += 1
        continue
      }
      counts.deleted += 1
      if (!(await cleanupDeletedEntry(result, dangling))) counts.unlinkFailures += 1
    } catch (error) {
      counts.failed += 1
      logger.warn('file-entry-cleanup: candidate failed, retried next pass', { id }, error as Error)
    }
  }
  return end('completed')
}

/** Looks again: since the search somebody may have used the file, or asked to keep it. */
const deleteIfUnused = (id: string): FileEntry | 'gonePinned' | 'skippedRefsReappeared' =>
  fileEntryService.withWriteTx((tx) => {
    if (fileEntryService.findByIdTx(tx, id)?.cleanupPolicy !== 'delete_when_unreferenced') return 'gonePinned'
    if (fileRefService.countPersistentRefsByEntryIdTx(tx, id) > 0) return 'skippedRefsReappeared'
    return deleteEntryTx(tx, id)
  })
