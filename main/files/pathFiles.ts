import { desktop } from '@runtime'

import { fileErrorCodes, type FileVersion, type PhysicalFileMetadata } from '@shared/data/file'
import { IpcError } from '@shared/ipc/IpcError'

import { atomicWriteIfUnchanged } from '../core/atomicFiles/atomicWrite'
import { PathStaleVersionError } from '../core/atomicFiles/fileVersion'
import { findOverwriteTarget, stat } from './fileOperations'
import { getFileType } from './fileType'
import { mimeTypeOf } from './mimeTypes'
import { assertOutsideManagedStorageMutation, isMissing } from './store/blobs'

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

export async function overwritePath(
  path: string,
  data: Uint8Array,
  expected: FileVersion,
): Promise<FileVersion> {
  await assertOutsideManagedStorageMutation(path)
  const { file, options } = await findOverwriteTarget(path)
  try {
    return await atomicWriteIfUnchanged(file, data, expected, undefined, options)
  } catch (error) {
    if (!(error instanceof PathStaleVersionError)) throw error
    throw new IpcError(fileErrorCodes.STALE_VERSION, error.message)
  }
}

/** A person's own file goes where they can take it back. */
export async function trashPath(path: string): Promise<void> {
  await assertOutsideManagedStorageMutation(path)
  await desktop.trashItem(path)
}
