import fs from 'node:fs/promises'
import path from 'node:path'

import {
  canonicalizeAbsolutePath,
  type FileEntry,
  fileErrorCodes,
  SafeNameSchema,
  sanitizeFilename,
} from '@shared/data/file'
import type { MutatingBatchResult } from '@shared/ipc/file'
import { IpcError } from '@shared/ipc/IpcError'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import type { Tx } from '../../data/db/DbService'
import { fileEntryService } from '../../data/file/FileEntryService'
import { copy, exists, isSameFile, move, takeName } from '../fileOperations'
import { changeEach } from './batches'
import { removeBlob, resolvePhysicalPath } from './blobs'
import { createInternal } from './createEntries'
import type { DanglingCache } from './DanglingCache'

const logger = loggerService.withContext('FileManager')

// ---- names and copies ---------------------------------------------------------------------------------------------

/** The user's own file gets the new name on the disk as well. */
export async function renameEntry(id: string, newName: string, dangling: DanglingCache): Promise<FileEntry> {
  const name = SafeNameSchema.parse(newName)
  const entry = fileEntryService.getById(id)
  if (entry.name === name) return entry
  if (entry.origin === 'internal') return fileEntryService.update(id, { name })

  const { externalPath, ext } = entry
  const folder = path.dirname(externalPath)
  const target = canonicalizeAbsolutePath(path.join(folder, ext ? `${name}.${ext}` : name))
  if (path.dirname(target) !== folder) throw new Error(`rename: target escapes original directory: ${target}`)
  if (target === externalPath) return entry
  // Where letter case doesn't count, "Notes" and "notes" are one file.
  await takeName(async () => {
    if ((await exists(target)) && !(await isSameFile(target, externalPath))) {
      throw new IpcError(fileErrorCodes.NAME_TAKEN, `rename: target path already exists: ${target}`)
    }
    await move(externalPath, target)
  })
  let renamed: FileEntry
  try {
    renamed = fileEntryService.setExternalPathAndName(id, target, name)
  } catch (error) {
    await move(target, externalPath).catch((err) => {
      const message = 'rename: FS-DB skew — file moved to target but DB update failed, and rollback failed'
      logger.warn(message, { id, target, err })
    })
    throw error
  }
  dangling.note(renamed, 'present')
  return renamed
}

/** A kept copy, also of a file that is only linked. */
export async function copyEntry({ id, newName }: { id: string; newName?: string }): Promise<FileEntry> {
  const source = fileEntryService.getById(id)
  const created = await createInternal({
    source: 'path',
    path: resolvePhysicalPath(source),
    cleanupPolicy: source.cleanupPolicy,
  })
  if (newName === undefined) return created
  try {
    return fileEntryService.update(created.id, { name: newName })
  } catch (error) {
    deleteEntries([created.id])
    await removeBlob(resolvePhysicalPath(created), 'copy:rename-failed')
    throw error
  }
}

/** For programs that look at the name of a file. The copy is gone when the task has ended. */
export async function withTempCopy<Result>(
  id: string,
  task: (file: string) => Result | Promise<Result>,
): Promise<Result> {
  const entry = fileEntryService.getById(id)
  const { name, ext } = entry
  const folder = await fs.mkdtemp(path.join(application.getPath('feature.files.tempcopy.temp'), 'tc-'))
  try {
    const file = path.join(folder, sanitizeFilename(ext ? `${name}.${ext}` : name) || 'file')
    await copy(resolvePhysicalPath(entry), file)
    return await task(file)
  } finally {
    await fs.rm(folder, { recursive: true, force: true }).catch((error) => {
      logger.warn('withTempCopy: the folder stays until the system clears its temporary files', {
        folder,
        error,
      })
    })
  }
}

// ---- the trash ----------------------------------------------------------------------------------------------------

export const trashEntries = (ids: readonly string[]): MutatingBatchResult => setDeletedAt(ids, Date.now())
export const restoreEntries = (ids: readonly string[]): MutatingBatchResult => setDeletedAt(ids, null)

const setDeletedAt = (ids: readonly string[], deletedAt: number | null) =>
  changeEach(ids, (tx, id) => {
    if (fileEntryService.findByIdTx(tx, id)?.origin === 'external') {
      throw new Error('A linked file has no place in the trash: it can only be removed from the list')
    }
    fileEntryService.updateTx(tx, id, { deletedAt })
  })

/** Deletes the rows. The bytes go when the transaction is done: see `cleanupDeletedEntry`. */
export function deleteEntries(ids: readonly string[]): { result: MutatingBatchResult; deleted: FileEntry[] } {
  const deleted: FileEntry[] = []
  const result = changeEach(ids, (tx, id) => deleted.push(deleteEntryTx(tx, id)))
  return { result, deleted }
}

export function deleteEntryTx(tx: Tx, id: string): FileEntry {
  const entry = fileEntryService.findByIdTx(tx, id)
  fileEntryService.deleteTx(tx, id)
  return entry!
}

/** False when the bytes are still there, for the next sweep. The user's own file is never touched. */
export async function cleanupDeletedEntry(entry: FileEntry, dangling: DanglingCache): Promise<boolean> {
  if (entry.origin === 'internal') return removeBlob(resolvePhysicalPath(entry), 'permanentDelete')
  dangling.forget(entry)
  return true
}
