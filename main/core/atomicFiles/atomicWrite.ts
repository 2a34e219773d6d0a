import { closeSync, fsyncSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'

import type { FileVersion } from '@shared/data/file'

import { loggerService } from '../logger'
import { type ContentHasher, createContentHasher } from './contentHash'
import { assertPathVersionUnchanged, readFileVersion } from './fileVersion'
import { untilFree, untilFreeSync } from './heldFiles'
import { encodeInSlices, inSlices } from './slices'
import { bestEffortUnlinkTmp, temporaryPathFor } from './temporaryFiles'

const logger = loggerService.withContext('AtomicFile')

export interface WriteOptions {
  /** Permission bits of the new file; those of the file that it replaces are gone. */
  mode?: number
}

/**
 * New content for a file, complete in a temporary file beside it. The target is untouched until `commit` replaces it
 * with a single rename; a symbolic link is replaced itself. `abort` can always be called, also after a commit.
 */
export interface PreparedAtomicWrite {
  readonly target: string
  readonly temporary: string
  /** In bytes. */
  readonly size: number
  readonly contentHash: string
  commit(): Promise<FileVersion>
  abort(): Promise<void>
}

export async function prepareAtomicWrite(
  target: string,
  data: string | Uint8Array,
  { mode }: WriteOptions = {},
): Promise<PreparedAtomicWrite> {
  const file = await TemporaryFile.create(target, mode)
  try {
    const pieces = typeof data === 'string' ? encodeInSlices(data) : [data]
    for await (const piece of pieces) await file.write(piece)
    return await file.finish()
  } catch (error) {
    await file.discard()
    throw error
  }
}

export async function atomicWriteFile(
  target: string,
  data: string | Uint8Array,
  options?: WriteOptions,
): Promise<FileVersion> {
  return commitOrAbort(await prepareAtomicWrite(target, data, options))
}

/** Replaces a file only if it still has the version that the caller knows. Returns the new version. */
export async function atomicWriteIfUnchanged(
  target: string,
  data: string | Uint8Array,
  expected: FileVersion,
  expectedContentHash?: string,
  options?: WriteOptions,
): Promise<FileVersion> {
  const prepared = await prepareAtomicWrite(target, data, options)
  try {
    // As late as possible: between this and the rename another writer could still come in.
    await assertPathVersionUnchanged(target, expected, expectedContentHash)
    return await prepared.commit()
  } catch (error) {
    await prepared.abort()
    throw error
  }
}

/**
 * Synchronous atomic write, for the few small files that must be written at once, for instance while the program ends.
 * `flush: false` doesn't wait for the disk: for content that a power cut may damage.
 */
export function atomicWriteFileSync(
  target: string,
  data: string | Uint8Array,
  { mode, flush = true }: WriteOptions & { flush?: boolean } = {},
): void {
  const temporary = temporaryPathFor(target)
  try {
    writeFileSync(temporary, data, { mode, flush })
    untilFreeSync(() => renameSync(temporary, target))
  } catch (error) {
    rmSync(temporary, { force: true })
    throw error
  }
  if (flush) fsyncDirectoryOfSync(target)
}

export async function commitOrAbort(prepared: PreparedAtomicWrite): Promise<FileVersion> {
  try {
    return await prepared.commit()
  } catch (error) {
    await prepared.abort()
    throw error
  }
}

class PreparedAtomicWriteImpl implements PreparedAtomicWrite {
  constructor(
    readonly target: string,
    readonly temporary: string,
    readonly size: number,
    readonly contentHash: string,
  ) {}

  async commit(): Promise<FileVersion> {
    // Before the rename: afterwards the path may already show another writer's version.
    const version = await readFileVersion(this.temporary)
    await untilFree(() => fs.rename(this.temporary, this.target))
    await fsyncDirectoryOf(this.target)
    return version
  }

  abort(): Promise<void> {
    return bestEffortUnlinkTmp(this.temporary, this.target)
  }
}

/** Temporary file of an atomic write: `finish` turns it into a prepared write, `discard` removes it. */
export class TemporaryFile {
  private readonly hasher: ContentHasher = createContentHasher()
  private size = 0

  private constructor(
    private readonly target: string,
    private readonly temporary: string,
    private readonly handle: fs.FileHandle,
  ) {}

  static async create(target: string, mode?: number): Promise<TemporaryFile> {
    const temporary = temporaryPathFor(target)
    const handle = await fs.open(temporary, 'wx', mode).catch((error: Error) => {
      // The error names the target, because users don't know the temporary file.
      throw Object.assign(error, { path: target, message: error.message.replace(temporary, target) })
    })
    return new TemporaryFile(target, temporary, handle)
  }

  async write(bytes: Uint8Array): Promise<void> {
    for await (const piece of inSlices(bytes)) {
      this.hasher.update(piece)
      this.size += piece.length
      await this.handle.writeFile(piece)
    }
  }

  async finish(): Promise<PreparedAtomicWrite> {
    // Else a power cut soon after the rename could leave an empty file in place of the old one.
    await this.handle.sync()
    await this.handle.close()
    return new PreparedAtomicWriteImpl(this.target, this.temporary, this.size, this.hasher.digest())
  }

  async discard(): Promise<void> {
    await this.handle.close().catch(() => {}) // Ignored, since the file is removed anyway.
    await bestEffortUnlinkTmp(this.temporary, this.target)
  }
}

// ---- the folder ---------------------------------------------------------------------------------------------

/**
 * Syncs the folder of a file to the disk: without this a power cut could undo the rename. Never fails, because the file
 * itself is in place.
 */
export async function fsyncDirectoryOf(target: string): Promise<void> {
  try {
    const folder = await fs.open(path.dirname(target), 'r')
    await folder.sync().finally(() => folder.close())
  } catch (err) {
    reportFolderSync(target, err)
  }
}

function fsyncDirectoryOfSync(target: string): void {
  try {
    const folder = openSync(path.dirname(target), 'r')
    try {
      fsyncSync(folder)
    } finally {
      closeSync(folder)
    }
  } catch (err) {
    reportFolderSync(target, err)
  }
}

/** Error codes of systems that can't sync folders. */
const UNSUPPORTED = new Set(['EINVAL', 'ENOTSUP', 'ENOSYS', 'EISDIR', 'EPERM', 'EACCES', 'EBADF'])

function reportFolderSync(target: string, err: unknown): void {
  const { code = '' } = err as NodeJS.ErrnoException
  if (UNSUPPORTED.has(code)) return
  logger.warn('fsync(dir) failed after atomic rename; durability not confirmed', { target, code, err })
}
