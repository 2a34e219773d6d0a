import type { Writable } from 'node:stream'

import type { FileEntry, FileVersion } from '@shared/data/file'
import { KeyedMutex } from '@shared/utils/keyedMutex'

import { createPreparedAtomicWriteStream } from '../../core/atomicFiles/atomicStreams'
import {
  type PreparedAtomicWrite,
  prepareAtomicWrite,
  type WriteOptions,
} from '../../core/atomicFiles/atomicWrite'
import { assertPathVersionUnchanged, PathStaleVersionError } from '../../core/atomicFiles/fileVersion'
import { loggerService } from '../../core/logger'
import { fileEntryService } from '../../data/file/FileEntryService'
import { findOverwriteTarget } from '../fileOperations'
import { resolvePhysicalPath } from './blobs'

const logger = loggerService.withContext('FileManager')

/** One writer an entry. Readers need no lock: they notice when the file has changed under them. */
export const contentWriteLock = new KeyedMutex()

export class StaleVersionError extends Error {
  override readonly name = 'StaleVersionError'

  constructor(
    readonly entryId: string,
    readonly expected: FileVersion,
    readonly current: FileVersion,
  ) {
    super(`Entry ${entryId} version mismatch: expected ${tell(expected)}, got ${tell(current)}`)
  }
}

const tell = ({ mtime, size }: FileVersion) => `mtime=${mtime} size=${size}`

/** The new bytes are in place, but their size and hash aren't noted; the hash backfill does that later. */
export class ContentCommittedMetadataPendingError extends Error {
  override readonly name = 'ContentCommittedMetadataPendingError'

  constructor(
    readonly entryId: string,
    readonly version: FileVersion,
    override readonly cause: unknown,
  ) {
    super(`Entry ${entryId} content committed but metadata is pending recovery`)
  }
}

export const writeEntry = (id: string, data: string | Uint8Array): Promise<FileVersion> =>
  contentWriteLock.runExclusive(id, () => replaceContent(id, data))

/** Refuses with a `StaleVersionError` where the file is no longer the one that the caller knows. */
export const writeEntryIfUnchanged = (
  id: string,
  data: string | Uint8Array,
  expected: FileVersion,
  expectedContentHash?: string,
): Promise<FileVersion> =>
  contentWriteLock.runExclusive(id, () =>
    replaceContent(id, data, async (file) => {
      try {
        await assertPathVersionUnchanged(file, expected, expectedContentHash)
      } catch (error) {
        if (!(error instanceof PathStaleVersionError)) throw error
        throw new StaleVersionError(id, expected, error.current)
      }
    }),
  )

async function replaceContent(
  id: string,
  data: string | Uint8Array,
  check?: (file: string) => Promise<void>,
): Promise<FileVersion> {
  const entry = fileEntryService.getById(id)
  const { file, options } = await findWriteTarget(entry)
  const prepared = await prepareAtomicWrite(file, data, options)
  try {
    // Only now, so that nobody comes in between the check and the rename.
    await check?.(file)
    return await commitPreparedForEntry(entry, prepared)
  } catch (error) {
    await prepared.abort()
    throw error
  }
}

/** Replaces the entry's bytes when it finishes. Nobody else writes until it has ended in one way or another. */
export async function createEntryWriteStream(id: string): Promise<Writable> {
  const release = await contentWriteLock.acquire(id)
  try {
    const entry = fileEntryService.getById(id)
    const commit = (prepared: PreparedAtomicWrite) => commitPreparedForEntry(entry, prepared)
    const { file, options } = await findWriteTarget(entry)
    const stream = createPreparedAtomicWriteStream(file, commit, options)
    for (const end of ['finish', 'error', 'close']) stream.once(end, release)
    return stream
  } catch (error) {
    release()
    throw error
  }
}

async function findWriteTarget(entry: FileEntry): Promise<{ file: string; options?: WriteOptions }> {
  const file = resolvePhysicalPath(entry)
  return entry.origin === 'internal' ? { file } : findOverwriteTarget(file)
}

/**
 * Puts the new bytes in place. An internal entry has no hash from just before until just after: so a program that is
 * killed meanwhile finds at its next start whose size and hash it must look up.
 */
async function commitPreparedForEntry(
  { id, origin }: FileEntry,
  prepared: PreparedAtomicWrite,
): Promise<FileVersion> {
  if (origin === 'external') return prepared.commit()
  const snapshot = fileEntryService.beginInternalContentCommit(id, Date.now())
  let version: FileVersion
  try {
    version = await prepared.commit()
  } catch (error) {
    try {
      if (!fileEntryService.restoreInternalContentAfterFailedCommit(id, snapshot)) {
        const message = 'content commit: metadata restore did not match a pending internal entry'
        logger.error(message, { id, code: 'WRITE_DB_RESTORE_FAILED' })
      }
    } catch (failure) {
      const message = 'content commit: failed to restore metadata after filesystem commit failure'
      logger.error(message, { id, code: 'WRITE_DB_RESTORE_FAILED' }, failure)
    }
    throw error
  }
  try {
    const { size, contentHash } = prepared
    if (!fileEntryService.completeInternalContentCommit(id, { size, contentHash })) {
      throw new Error(`Internal entry ${id} vanished or content metadata was no longer pending`)
    }
  } catch (error) {
    const message = 'content commit: bytes committed but metadata finalize failed'
    logger.error(message, { id, code: 'WRITE_DB_DESYNC' }, error)
    throw new ContentCommittedMetadataPendingError(id, version, error)
  }
  return version
}
