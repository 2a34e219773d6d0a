import fs from 'node:fs/promises'
import path from 'node:path'

import type { FileEntry } from '@shared/data/file'
import type { SweepResult } from '@shared/ipc/fileBridge'

import { application } from '../../core/application'
import { removeStrayTemporaries } from '../../core/atomicFiles/temporaryFiles'
import { loggerService } from '../../core/logger'
import { blobName } from '../../data/file/blobName'
import { fileEntryService } from '../../data/file/FileEntryService'
import { fileRefService } from '../../data/file/FileRefService'
import { isMissing } from '../pathGuards'
import { findIdsInNotes } from './notePictures'
import { hasPendingRestore, mayGetRowsBack } from './pendingRestore'

const logger = loggerService.withContext('FileManager')

// ---- entries that nobody uses -------------------------------------------------------------------------------------

interface DbSweepReport {
  outcome: 'completed' | 'aborted' | 'failed'
  orphanEntriesByOrigin: Partial<Record<FileEntry['origin'], number>>
  orphanEntriesTotal: number
  scanDurationMs: number
  abortReason?: 'pending-restore'
  errorMessage?: string
}

/** Counts the files that the user keeps although nothing refers to them. They stay. */
export function runDbSweep(): DbSweepReport {
  const started = performance.now()
  const end = (report: Omit<DbSweepReport, 'orphanEntriesTotal' | 'scanDurationMs'>): DbSweepReport => {
    const orphanEntriesTotal = Object.values(report.orphanEntriesByOrigin).reduce((a, b) => a + b, 0)
    const whole = { ...report, orphanEntriesTotal, scanDurationMs: performance.now() - started }
    const log = report.outcome === 'failed' ? logger.error : logger.info
    log('orphan-sweep', { event: 'orphan-sweep', ...whole })
    return whole
  }
  if (hasPendingRestore()) {
    return end({ outcome: 'aborted', abortReason: 'pending-restore', orphanEntriesByOrigin: {} })
  }
  try {
    const entries = fileEntryService.findManualUnreferenced()
    const refs = fileRefService.countByEntryIds(entries.map(({ id }) => id))
    const orphanEntriesByOrigin: DbSweepReport['orphanEntriesByOrigin'] = {}
    for (const { id, origin } of entries) {
      if (!refs.get(id)) orphanEntriesByOrigin[origin] = (orphanEntriesByOrigin[origin] ?? 0) + 1
    }
    return end({ outcome: 'completed', orphanEntriesByOrigin })
  } catch (error) {
    return end({ outcome: 'failed', errorMessage: (error as Error).message, orphanEntriesByOrigin: {} })
  }
}

// ---- bytes that no entry owns -------------------------------------------------------------------------------------

/** A file is written before its row, so a new one may be about to get it. */
const MINIMUM_AGE_MS = 60 * 60 * 1000
const SMALL_RESIDUE_COUNT_FLOOR = 20
const SMALL_RESIDUE_BYTES_FLOOR = 50 * 1024 * 1024
const ABORT_FRACTION = 0.5
/** Whatever is named otherwise was not put there by the store. */
const BLOB_NAME = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}(?:\.[^.]+)?$/i

export interface FileSweepReport {
  outcome: 'completed' | 'partial' | 'aborted' | 'failed'
  entriesInDb: number
  direntsScanned: number
  filesOnDisk: number
  bytesOnDisk: number
  plannedDeleteCount: number
  plannedDeleteBytes: number
  actualDeleteCount: number
  actualDeleteBytes: number
  statFailedCount: number
  scanDurationMs: number
  failedDeleteCount?: number
  failedSamples?: string[]
  abortReason?: 'pending-restore' | 'count-fraction' | 'byte-fraction'
  errorMessage?: string
}

interface SweepOptions {
  /** Only says what would go. */
  isDryRun?: boolean
  minimumAgeMs?: number
}

/** Removes what a program that was killed, or a disk that refused, has left in the store's folder. Never fails. */
export async function runFileSweep(options: SweepOptions = {}): Promise<FileSweepReport> {
  const started = performance.now()
  const report: FileSweepReport = {
    outcome: 'completed',
    entriesInDb: 0,
    direntsScanned: 0,
    filesOnDisk: 0,
    bytesOnDisk: 0,
    plannedDeleteCount: 0,
    plannedDeleteBytes: 0,
    actualDeleteCount: 0,
    actualDeleteBytes: 0,
    statFailedCount: 0,
    scanDurationMs: 0,
  }
  try {
    await sweep(report, options)
  } catch (error) {
    Object.assign(report, { outcome: 'failed', errorMessage: (error as Error).message })
  }
  report.scanDurationMs = performance.now() - started
  logFileSweep(report)
  return report
}

async function sweep(
  report: FileSweepReport,
  { isDryRun = false, minimumAgeMs = MINIMUM_AGE_MS }: SweepOptions,
): Promise<void> {
  if (mayGetRowsBack()) {
    Object.assign(report, { outcome: 'aborted', abortReason: 'pending-restore' })
    return
  }
  const folder = application.getPath('feature.files.data')
  if (!isDryRun) await removeStrayTemporaries(folder)
  // The folder first: whoever has a row by now had its bytes there before.
  const dirents = await fs.readdir(folder, { withFileTypes: true })
  const owned = listOwnedBlobs()
  report.entriesInDb = owned.size
  report.direntsScanned = dirents.length

  const strays: { name: string; size: number }[] = []
  for (const dirent of dirents) {
    if (!dirent.isFile() || !BLOB_NAME.test(dirent.name)) continue
    try {
      const { size, ctimeMs } = await fs.stat(path.join(folder, dirent.name))
      report.filesOnDisk += 1
      report.bytesOnDisk += size
      // The clock knows no parts of a millisecond.
      const isOldEnough = Date.now() - Math.floor(ctimeMs) >= minimumAgeMs
      if (isOldEnough && !owned.has(dirent.name)) strays.push({ name: dirent.name, size })
    } catch (error) {
      if (!isMissing(error)) report.statFailedCount += 1
    }
  }
  const shown = strays.length > 0 ? await findIdsInNotes() : new Set()
  const planned = strays.filter(({ name }) => !shown.has(name.split('.', 1)[0]!.toLowerCase()))
  report.plannedDeleteCount = planned.length
  report.plannedDeleteBytes = planned.reduce((sum, { size }) => sum + size, 0)

  const abortReason = pickAbortReason(report)
  if (abortReason) Object.assign(report, { outcome: 'aborted', abortReason })
  if (abortReason || isDryRun) return
  await removePlanned(report, folder, planned)
}

function listOwnedBlobs(): Set<string> {
  const entries = [{ inTrash: false }, { inTrash: true }].flatMap((filter) =>
    fileEntryService.findMany({ origin: 'internal', ...filter }),
  )
  return new Set(entries.map(({ id, ext }) => blobName(id, ext)))
}

async function removePlanned(
  report: FileSweepReport,
  folder: string,
  planned: { name: string; size: number }[],
): Promise<void> {
  const failures: string[] = []
  for (const { name, size } of planned) {
    // Its row may have come since, and one that can't be read has a row as well.
    if (hasRow(name)) continue
    try {
      await fs.unlink(path.join(folder, name))
      report.actualDeleteCount += 1
      report.actualDeleteBytes += size
    } catch (error) {
      if (!isMissing(error)) failures.push(`${name}: ${(error as Error).message}`)
    }
  }
  if (failures.length === 0) return
  Object.assign(report, {
    outcome: 'partial',
    failedDeleteCount: failures.length,
    failedSamples: failures.slice(0, 5),
  })
}

function hasRow(name: string): boolean {
  const [id] = name.split('.')
  try {
    const entry = fileEntryService.findById(id!)
    return entry !== null && blobName(entry.id, entry.ext) === name
  } catch {
    return true // The row is there, but damaged: its bytes may be all that is left of the file.
  }
}

/** To lose much of the folder at once is the sign of a damaged database, not of left-over files. */
export function pickAbortReason({
  plannedDeleteCount,
  plannedDeleteBytes,
  filesOnDisk,
  bytesOnDisk,
}: Pick<FileSweepReport, 'plannedDeleteCount' | 'plannedDeleteBytes' | 'filesOnDisk' | 'bytesOnDisk'>):
  | 'count-fraction'
  | 'byte-fraction'
  | undefined {
  const isSmall =
    plannedDeleteCount < SMALL_RESIDUE_COUNT_FLOOR && plannedDeleteBytes < SMALL_RESIDUE_BYTES_FLOOR
  if (isSmall) return undefined
  if (plannedDeleteCount / Math.max(1, filesOnDisk) > ABORT_FRACTION) return 'count-fraction'
  return plannedDeleteBytes / Math.max(1, bytesOnDisk) > ABORT_FRACTION ? 'byte-fraction' : undefined
}

function logFileSweep(report: FileSweepReport): void {
  const { outcome, abortReason } = report
  const isExpected = abortReason === 'pending-restore'
  const log = {
    completed: logger.debug,
    partial: logger.warn,
    aborted: isExpected ? logger.info : logger.warn,
    failed: logger.error,
  }[outcome]
  log('orphan-file-sweep', { event: 'orphan-file-sweep', ...report })
}

// ---- both ---------------------------------------------------------------------------------------------------------

/** Whether the next sweep has time: one that stood aside or failed is tried again soon. */
export const sweepConsumedItsWindow = ({ outcome, abortReason }: FileSweepReport): boolean =>
  outcome !== 'failed' && abortReason !== 'pending-restore'

export function summariseFsSweepIssue(report: FileSweepReport): string | undefined {
  switch (report.outcome) {
    case 'completed':
      return undefined
    case 'partial': {
      const [first] = report.failedSamples ?? []
      const counts = `${report.failedDeleteCount} of ${report.plannedDeleteCount}`
      return `FS sweep partial: ${counts} unlinks failed${first ? ` (first: ${first})` : ''}`
    }
    case 'aborted':
      return report.abortReason === 'pending-restore'
        ? 'FS sweep stood aside: a staged backup restore is pending promotion'
        : `FS sweep aborted by safety threshold (${report.abortReason})`
    case 'failed':
      return `FS sweep failed: ${report.errorMessage}`
  }
}

export function joinReports(
  lastRunAt: number,
  entryCleanup: SweepResult['entryCleanup'],
  database: DbSweepReport,
  files: FileSweepReport,
): SweepResult {
  const { orphanEntriesByOrigin, orphanEntriesTotal, outcome, abortReason, errorMessage } = database
  const common = { orphanEntriesByOrigin, orphanEntriesTotal, entryCleanup, lastRunAt }
  if (outcome === 'aborted') return { ...common, outcome, abortReason }
  if (outcome === 'failed') return { ...common, outcome, errorMessage }
  const fsSweepIssue = summariseFsSweepIssue(files)
  return fsSweepIssue
    ? { ...common, outcome: 'partial', errorsByType: {}, fsSweepIssue }
    : { ...common, outcome }
}
