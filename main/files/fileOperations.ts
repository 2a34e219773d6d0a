import fs from 'node:fs/promises'

import { KeyedMutex } from '@shared/utils/keyedMutex'

import { copy } from '../core/atomicFiles/atomicStreams'
import { untilFree } from '../core/atomicFiles/heldFiles'
import { decodeInSlices, inSlices, joinPieces } from '../core/atomicFiles/slices'
import { isNodeError } from '../core/fs'
import { loggerService } from '../core/logger'
import { mimeTypeOf } from '../core/mimeTypes'

const logger = loggerService.withContext('Files')

// ---- reading --------------------------------------------------------------------------------------------------

interface FileContent<Data> {
  data: Data
  mime: string
}

/** The whole file: as UTF-8 text, or with its media type as Base64 text or bytes. */
export async function read(file: string, options?: { encoding?: 'text' }): Promise<string>
export async function read(file: string, options: { encoding: 'base64' }): Promise<FileContent<string>>
export async function read(file: string, options: { encoding: 'binary' }): Promise<FileContent<Uint8Array>>
export async function read(
  file: string,
  { encoding = 'text' }: { encoding?: 'text' | 'base64' | 'binary' } = {},
): Promise<string | FileContent<string | Uint8Array>> {
  const bytes = await fs.readFile(file)
  // A mark at the beginning stays: whoever writes the text back changes no byte.
  if (encoding === 'text') return joinPieces(decodeInSlices(bytes, 'UTF-8', { ignoreBOM: true }))
  return { data: encoding === 'base64' ? await toBase64(bytes) : bytes, mime: mimeTypeOf(file) }
}

async function toBase64(bytes: Uint8Array): Promise<string> {
  let text = ''
  // Three bytes make four characters, so that pieces of a multiple of three fit together.
  for await (const piece of inSlices(bytes, 3 * 256 * 1024)) text += Buffer.from(piece).toString('base64')
  return text
}

/** At most `length` bytes from `offset` on; fewer where the file ends. */
export async function readChunk(
  file: string,
  offset: number,
  length: number,
): Promise<Uint8Array<ArrayBuffer>> {
  const handle = await fs.open(file)
  try {
    const buffer = Buffer.alloc(length)
    let filled = 0
    while (filled < length) {
      const { bytesRead } = await handle.read(buffer, filled, length - filled, offset + filled)
      if (bytesRead === 0) return Buffer.from(buffer.subarray(0, filled))
      filled += bytesRead
    }
    return buffer
  } finally {
    await handle.close()
  }
}

interface FileStatus {
  isDirectory: boolean
  size: number
  /** In milliseconds; 0 where the file system doesn't know it. */
  createdAt: number
  modifiedAt: number
}

export async function stat(target: string): Promise<FileStatus> {
  const stats = await fs.stat(target)
  return {
    isDirectory: stats.isDirectory(),
    size: stats.size,
    createdAt: Math.floor(stats.birthtimeMs),
    modifiedAt: Math.floor(stats.mtimeMs),
  }
}

/** Whether there is anything at the path. */
export async function exists(target: string): Promise<boolean> {
  return fs.lstat(target).then(
    () => true,
    () => false,
  )
}

/** Whether two paths name one file, in other letters for instance; a link is none with what it leads to. False when in doubt. */
export async function isSameFile(a: string, b: string): Promise<boolean> {
  try {
    const [one, other] = await Promise.all([fs.lstat(a, { bigint: true }), fs.lstat(b, { bigint: true })])
    // Some network disks number nothing.
    return one.ino !== 0n && one.dev === other.dev && one.ino === other.ino
  } catch (err) {
    if (!isNodeError(err, 'ENOENT')) {
      const { code } = err as NodeJS.ErrnoException
      logger.warn('isSameFile: stat failed, treating as different file', { a, b, code, err })
    }
    return false
  }
}

// ---- changing -------------------------------------------------------------------------------------------------

export { copy }

/** What to replace so that a link stays one and a script stays executable. */
export async function findOverwriteTarget(
  file: string,
): Promise<{ file: string; options: { mode: number } }> {
  const target = await fs.realpath(file)
  const { mode } = await fs.stat(target)
  return { file: target, options: { mode: mode & 0o7777 } }
}

const names = new KeyedMutex()
/**
 * Around the look whether a name is free and the change that takes it. One after another: of two files that get the same
 * name at the same time, only one would be left.
 */
export const takeName = <Result>(take: () => Promise<Result>): Promise<Result> => names.runExclusive('', take)

export async function move(src: string, dest: string): Promise<void> {
  try {
    return await untilFree(() => fs.rename(src, dest))
  } catch (error) {
    if (!isNodeError(error, 'EXDEV')) throw error
  }
  await copy(src, dest)
  try {
    await fs.unlink(src)
  } catch (err) {
    if (isNodeError(err, 'ENOENT')) return
    const { code } = err as NodeJS.ErrnoException
    const message = 'move: cross-device copy succeeded but source unlink failed; src remains on disk'
    logger.warn(message, { src, dest, code, err })
  }
}

export async function ensureDir(directory: string): Promise<void> {
  await fs.mkdir(directory, { recursive: true })
}
