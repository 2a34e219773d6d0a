import fs from 'node:fs/promises'

import type { FileVersion } from '@shared/data/file'

import { loggerService } from '../logger'
import { hash } from './contentHash'

const logger = loggerService.withContext('AtomicFile')

/** Thrown when a file has changed since the caller last saw it. */
export class PathStaleVersionError extends Error {
  override readonly name = 'PathStaleVersionError'

  constructor(
    readonly path: string,
    readonly expected: FileVersion,
    readonly current: FileVersion,
  ) {
    super(`The file has changed in the meantime: ${path}`)
  }
}

export async function readFileVersion(file: string): Promise<FileVersion> {
  const { mtimeMs, size } = await fs.stat(file)
  return { mtime: Math.floor(mtimeMs), size }
}

export async function assertPathVersionUnchanged(
  target: string,
  expected: FileVersion,
  expectedContentHash?: string,
): Promise<void> {
  const current = await readFileVersion(target)
  const isSame = current.size === expected.size && current.mtime === expected.mtime
  if (!isSame) throw new PathStaleVersionError(target, expected, current)

  // A file system that stores whole seconds gives two writes within one second the same version.
  if (current.mtime % 1000 !== 0) return
  if (expectedContentHash === undefined) {
    logger.warn(
      'atomicWriteIfUnchanged: second-precision mtime ambiguity without contentHash; possible same-second concurrent overwrite',
      { target },
    )
  } else if ((await hash(target)) !== expectedContentHash) {
    throw new PathStaleVersionError(target, expected, current)
  }
}
