import { randomUUID } from 'node:crypto'
import path from 'node:path'

import {
  fileErrorCodes,
  type FileMetadata,
  type FileVersion,
  type PhysicalFileMetadata,
} from '@shared/data/file'
import { IpcError } from '@shared/ipc/IpcError'
import { KeyedMutex } from '@shared/utils/keyedMutex'

import { atomicWriteIfUnchanged } from '../core/atomicFiles/atomicWrite'
import { PathStaleVersionError } from '../core/atomicFiles/fileVersion'
import { exists, findOverwriteTarget, stat } from './fileOperations'
import { getFileType } from './fileType'
import { mimeTypeOf } from '../core/mimeTypes'
import { isMissing } from './pathGuards'
import { assertOutsideManagedStorageMutation } from './store/blobs'
import { moveToTrash } from './trash'

/** Null where there is nothing. */
export async function describeFile(file: string): Promise<PhysicalFileMetadata | null> {
  try {
    const { isDirectory, size, createdAt, modifiedAt } = await stat(file)
    const common = { size, createdAt: createdAt || modifiedAt, modifiedAt }
    if (isDirectory) return { kind: 'directory', ...common }
    return { kind: 'file', type: await getFileType(file), mime: mimeTypeOf(file), ...common }
  } catch (error) {
    if (isMissing(error)) return null
    throw error
  }
}

/** Two windows that store at the same moment must not both find the file unchanged, nor one find it moved away. */
export const writers = new KeyedMutex()

export async function overwritePath(
  target: string,
  data: string | Uint8Array,
  expected: FileVersion,
): Promise<FileVersion> {
  await assertOutsideManagedStorageMutation(target)
  const { file, options } = await findOverwriteTarget(target)
  try {
    return await writers.runExclusive(file, () =>
      atomicWriteIfUnchanged(file, data, expected, undefined, options),
    )
  } catch (error) {
    if (!(error instanceof PathStaleVersionError)) throw error
    throw new IpcError(fileErrorCodes.STALE_VERSION, error.message)
  }
}

/** A person's own file goes where they can take it back. */
export async function trashPath(target: string): Promise<void> {
  if (!target) return
  const native = path.normalize(target)
  await assertOutsideManagedStorageMutation(native)
  if (await exists(native)) await moveToTrash(native)
}

/** As the older functions of the bridge describe a file. */
export async function describePickedFile(file: string): Promise<FileMetadata> {
  const { size, createdAt } = await stat(file)
  const name = path.basename(file)
  return {
    id: randomUUID(),
    origin_name: name,
    name,
    path: file,
    created_at: new Date(createdAt).toISOString(),
    size,
    ext: path.extname(file),
    type: await getFileType(file),
    count: 1,
  }
}
