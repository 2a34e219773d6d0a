import fs from 'node:fs/promises'
import path from 'node:path'

import { type AbsoluteFilePath, AbsoluteFilePathSchema, type FileEntry } from '@shared/data/file'

import { application } from '../../core/application'
import { isNodeError, isPathInside } from '../../core/fs'
import { loggerService } from '../../core/logger'
import { blobName } from '../../data/file/blobName'
import { refusePrivateFiles } from '../pageAccess'
import { nearestExistingRealPath } from '../pathGuards'

const logger = loggerService.withContext('FileManager')

/** Internal entries keep their bytes in one folder, each in a file named by the entry's id. */
export function resolvePhysicalPath(entry: FileEntry): AbsoluteFilePath {
  const { id, ext, origin } = entry
  if (`${id}${ext}`.includes('\0')) {
    logger.error('Null byte detected in entry id/ext', { id, origin })
    throw new Error('Entry id or extension contains null bytes')
  }
  return entry.origin === 'external' ? entry.externalPath : blobPath(id, ext)
}

export const blobPath = (id: string, ext: string | null): AbsoluteFilePath =>
  AbsoluteFilePathSchema.parse(path.join(application.getPath('feature.files.data'), blobName(id, ext)))

/** False when the bytes are still there, for the next sweep to find. Never fails. */
export async function removeBlob(file: string, context: string): Promise<boolean> {
  try {
    await fs.unlink(file)
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return true
    logger.warn(`${context}: cleanup unlink failed; physical blob may remain on disk`, { file }, error)
    return false
  }
  return true
}

/**
 * Whoever changes files by their paths must stay away from the store's folder: the records of the entries would no
 * longer fit their bytes. Links and folders above it lead there as well. The database and the keys are nothing for them either.
 */
export async function assertOutsideManagedStorageMutation(...paths: string[]): Promise<void> {
  const root = application.getPath('feature.files.data')
  const realRoot = await nearestExistingRealPath(root)
  for (const target of paths) {
    if (overlap(target, root) || overlap(await nearestExistingRealPath(target), realRoot)) {
      throw new Error(`Raw path mutation overlaps FileManager-owned storage: ${target}`)
    }
  }
  await refusePrivateFiles(...paths)
}

const overlap = (a: string, b: string) => isPathInside(a, b) || isPathInside(b, a)
