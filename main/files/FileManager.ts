import { createReadStream } from 'node:fs'
import type { Readable, Writable } from 'node:stream'

import { pageServer } from '@runtime'

import {
  type AbsoluteFilePath,
  type CreateInternalEntryInput,
  createInternalEntryInputSchema,
  type EnsureExternalEntryInput,
  ensureExternalEntryInputSchema,
  type FileEntry,
  FileHandleSchema,
  type FileVersion,
  type PhysicalFileMetadata,
  toFileUrl,
} from '@shared/data/file'
import type { CreatingBatchResult, DanglingState, MutatingBatchResult } from '@shared/ipc/file'
import type { SweepResult } from '@shared/ipc/fileBridge'
import { IpcChannel } from '@shared/ipc/IpcChannel'
import { z } from 'zod'

import { application } from '../core/application'
import { readFileVersion } from '../core/atomicFiles/fileVersion'
import { BaseService, DependsOn, Injectable } from '../core/lifecycle'
import { loggerService } from '../core/logger'
import { fileEntryService } from '../data/file/FileEntryService'
import { readByPath, readChunkByPath, type ReadEncoding, type ReadResult } from './consistentRead'
import { mayPagesLoad, refusePrivateFiles } from './pageAccess'
import { describeFile, trashPath } from './pathFiles'
import { createEach } from './store/batches'
import { isMissing } from './pathGuards'
import { resolvePhysicalPath } from './store/blobs'
import {
  cleanupDeletedEntry,
  copyEntry,
  deleteEntries,
  renameEntry,
  restoreEntries,
  trashEntries,
  withTempCopy,
} from './store/changeEntries'
import { createEntryWriteStream, writeEntry, writeEntryIfUnchanged } from './store/contentCommit'
import { createInternal, ensureExternal } from './store/createEntries'
import { DanglingCache } from './store/DanglingCache'
import { type EntryCleanupReport, runEntryCleanup } from './store/entryCleanup'
import { enqueueHashBackfill, HASH_BACKFILL_JOB, hashBackfillHandler } from './store/hashBackfill'
import { findPicturesOfNotes } from './store/notePictures'
import {
  type FileSweepReport,
  joinReports,
  runDbSweep,
  runFileSweep,
  sweepConsumedItsWindow,
} from './store/orphanSweep'

const logger = loggerService.withContext('FileManager')

const CLEANUP_INTERVAL_MS = 30 * 60 * 1000
/** Clearing up waits until nobody works at the computer, but not for ever. */
const CLEANUP_MAX_DEFER_MS = 24 * 60 * 60 * 1000
const CLEANUP_IDLE_THRESHOLD_S = 300
const FILE_SWEEP_MIN_INTERVAL_MS = 24 * 60 * 60 * 1000

/**
 * Every file that the application keeps a record of: copies in its own folder ("internal"), and links to files that
 * stay where their owner keeps them ("external"). The records are those of `fileEntryService`.
 */
@Injectable('FileManager')
@DependsOn(['DbService', 'PowerService', 'JobManager'])
export class FileManager extends BaseService {
  private readonly dangling = new DanglingCache()
  private lastCleanupAt = 0
  private lastFileSweepAt = 0
  private isSweeping = false

  protected override onInit(): void {
    const count = fileEntryService.forgetHashesOfOlderGeneration()
    if (count !== undefined) logger.info('content metadata generation applied', { count })
    pageServer.setFileGuard(mayPagesLoad)
    this.answerPages()
    application.get('JobManager').registerHandler(HASH_BACKFILL_JOB, hashBackfillHandler)
    void this.runEntryCleanup()
    this.registerInterval(() => this.clearUp(), CLEANUP_INTERVAL_MS)
  }

  protected override onAllReady(): void {
    enqueueHashBackfill()
  }

  private answerPages(): void {
    const entryId = z.strictObject({ id: z.string().min(1) })
    this.ipcHandle(IpcChannel.File_CreateInternalEntry, async (_event, input: unknown) => {
      const file = createInternalEntryInputSchema.parse(input)
      if (file.source === 'path') await refusePrivateFiles(file.path)
      return this.createInternalEntry(file)
    })
    this.ipcHandle(IpcChannel.File_EnsureExternalEntry, async (_event, input: unknown) => {
      const file = ensureExternalEntryInputSchema.parse(input)
      await refusePrivateFiles(file.externalPath)
      return this.ensureExternalEntry(file)
    })
    this.ipcHandle(IpcChannel.File_GetPhysicalPath, (_event, input: unknown) =>
      this.getPhysicalPath(entryId.parse(input).id),
    )
    this.ipcHandle(IpcChannel.File_PermanentDelete, async (_event, input: unknown) => {
      const handle = FileHandleSchema.parse(input)
      await (handle.kind === 'entry' ? this.permanentDelete(handle.entryId) : trashPath(handle.path))
    })
    this.ipcHandle(IpcChannel.File_RunSweep, () => this.runSweep())
  }

  // ---- adding -------------------------------------------------------------------------------------------------------

  createInternalEntry(input: CreateInternalEntryInput): Promise<FileEntry> {
    return createInternal(input)
  }

  batchCreateInternalEntries(items: readonly CreateInternalEntryInput[]): Promise<CreatingBatchResult> {
    return createEach(items, sourceRefOf, createInternal)
  }

  async ensureExternalEntry(input: EnsureExternalEntryInput): Promise<FileEntry> {
    const entry = await ensureExternal(input)
    this.dangling.note(entry, 'present')
    return entry
  }

  batchEnsureExternalEntries(items: readonly EnsureExternalEntryInput[]): Promise<CreatingBatchResult> {
    return createEach(
      items,
      ({ externalPath }) => externalPath,
      (item) => this.ensureExternalEntry(item),
    )
  }

  // ---- finding ------------------------------------------------------------------------------------------------------

  getById(id: string): FileEntry {
    return fileEntryService.getById(id)
  }

  findById(id: string): FileEntry | null {
    return fileEntryService.findById(id)
  }

  /** Not those in the trash; the oldest first. */
  findInternalByContentHash(contentHash: string): FileEntry[] {
    return fileEntryService.findInternalByContentHash(contentHash)
  }

  getPhysicalPath(id: string): AbsoluteFilePath {
    return resolvePhysicalPath(this.getById(id))
  }

  /** A "file://" address; pages load it through `window.api.file.addressOf`. */
  getUrl(id: string): string {
    return toFileUrl(this.getPhysicalPath(id))
  }

  async batchGetDanglingStates({ ids }: { ids: readonly string[] }): Promise<Record<string, DanglingState>> {
    const states = ids.map(async (id) => {
      const entry = fileEntryService.findById(id)
      return [id, entry ? await this.dangling.check(entry) : 'unknown'] as const
    })
    return Object.fromEntries(await Promise.all(states))
  }

  // ---- content ------------------------------------------------------------------------------------------------------

  read(id: string, options: { encoding: 'text' | 'base64' }): Promise<ReadResult<string>>
  read(id: string, options: { encoding: 'binary' }): Promise<ReadResult<Uint8Array<ArrayBuffer>>>
  read(id: string, options?: { encoding?: ReadEncoding }): Promise<ReadResult>
  read(id: string, { encoding }: { encoding?: ReadEncoding } = {}): Promise<ReadResult> {
    return this.observe(id, (file) => readByPath(file, encoding))
  }

  readChunk(id: string, offset: number, length: number): Promise<ReadResult<Uint8Array<ArrayBuffer>>> {
    return this.observe(id, (file) => readChunkByPath(file, offset, length))
  }

  /** Changes whenever the bytes do, also when another program has written them. */
  getVersion(id: string): Promise<FileVersion> {
    return this.observe(id, readFileVersion)
  }

  /** Null where the file is gone. */
  getMetadata(id: string): Promise<PhysicalFileMetadata | null> {
    return describeFile(this.getPhysicalPath(id))
  }

  write(id: string, data: string | Uint8Array): Promise<FileVersion> {
    return this.observe(id, () => writeEntry(id, data))
  }

  writeIfUnchanged(
    id: string,
    data: string | Uint8Array,
    expected: FileVersion,
    expectedContentHash?: string,
  ): Promise<FileVersion> {
    return this.observe(id, () => writeEntryIfUnchanged(id, data, expected, expectedContentHash))
  }

  createWriteStream(id: string): Promise<Writable> {
    return this.observe(id, () => createEntryWriteStream(id))
  }

  createReadStream(id: string): Readable {
    const entry = this.getById(id)
    const stream = createReadStream(resolvePhysicalPath(entry))
    return stream.on('error', (error) => this.noteMissing(entry, error))
  }

  withTempCopy<Result>(id: string, task: (file: string) => Result | Promise<Result>): Promise<Result> {
    return this.observe(id, () => withTempCopy(id, task))
  }

  /** What fails for want of an external file tells the lists that it is gone. */
  private async observe<Result>(
    id: string,
    work: (file: AbsoluteFilePath) => Promise<Result>,
  ): Promise<Result> {
    const entry = this.getById(id)
    try {
      return await work(resolvePhysicalPath(entry))
    } catch (error) {
      this.noteMissing(entry, error)
      throw error
    }
  }

  private noteMissing(entry: FileEntry, error: unknown): void {
    if (entry.origin === 'external' && isMissing(error)) this.dangling.note(entry, 'missing')
  }

  // ---- changing -----------------------------------------------------------------------------------------------------

  rename(id: string, newName: string): Promise<FileEntry> {
    return this.observe(id, () => renameEntry(id, newName, this.dangling))
  }

  copy(source: { id: string; newName?: string }): Promise<FileEntry> {
    return this.observe(source.id, () => copyEntry(source))
  }

  trash(ids: readonly string[]): MutatingBatchResult {
    return trashEntries(ids)
  }

  restore(ids: readonly string[]): MutatingBatchResult {
    return restoreEntries(ids)
  }

  async permanentDelete(id: string): Promise<void> {
    const { failed } = await this.batchPermanentDelete([id])
    if (failed[0]) throw new Error(failed[0].error)
  }

  /** Kept copies are gone for good, but for pictures that notes still show; linked files stay where they are. */
  async batchPermanentDelete(ids: readonly string[]): Promise<MutatingBatchResult> {
    const { result, deleted } = deleteEntries(ids)
    const shown = await findPicturesOfNotes(deleted)
    for (const entry of deleted) if (!shown.includes(entry)) await cleanupDeletedEntry(entry, this.dangling)
    return result
  }

  emptyTrash(): Promise<MutatingBatchResult> {
    const trashed = fileEntryService.findMany({ origin: 'internal', inTrash: true })
    return this.batchPermanentDelete(trashed.map(({ id }) => id))
  }

  // ---- clearing up --------------------------------------------------------------------------------------------------

  async runEntryCleanup(): Promise<EntryCleanupReport> {
    const report = await runEntryCleanup(this.dangling)
    if (report.outcome === 'completed') this.lastCleanupAt = Date.now()
    return report
  }

  async runSweep(): Promise<SweepResult> {
    const entryCleanup = await this.runEntryCleanup()
    const lastRunAt = Date.now()
    const files = runFileSweep()
    const database = runDbSweep()
    return joinReports(lastRunAt, entryCleanup, database, await files)
  }

  /** What `cleanupOrphanFiles` would free stands in `plannedDeleteBytes`. */
  inspectOrphanFiles(): Promise<FileSweepReport> {
    return runFileSweep({ isDryRun: true })
  }

  cleanupOrphanFiles(): Promise<FileSweepReport> {
    return runFileSweep()
  }

  private async clearUp(): Promise<void> {
    const idleSeconds = await application.get('PowerService').getSystemIdleTime()
    const isOverdue = Date.now() - this.lastCleanupAt > CLEANUP_MAX_DEFER_MS
    if (idleSeconds < CLEANUP_IDLE_THRESHOLD_S && !isOverdue) return
    await Promise.all([this.runEntryCleanup(), this.sweepFilesNowAndThen()])
  }

  private async sweepFilesNowAndThen(): Promise<void> {
    if (this.isSweeping || Date.now() - this.lastFileSweepAt < FILE_SWEEP_MIN_INTERVAL_MS) return
    this.isSweeping = true
    const report = await runFileSweep()
    if (sweepConsumedItsWindow(report)) this.lastFileSweepAt = Date.now()
    this.isSweeping = false
  }
}

function sourceRefOf(input: CreateInternalEntryInput, index: number): string {
  if (input.source === 'path') return input.path
  if (input.source === 'url') return input.url
  return input.name ?? String(index)
}
