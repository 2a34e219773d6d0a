import { desktop } from '@runtime'

import { type AbsoluteFilePath, fileErrorCodes, type FileHandle, type FileVersion } from '@shared/data/file'
import type { HandlersOf } from '@shared/ipc/define'
import type { fileRequestSchemas } from '@shared/ipc/file'
import { IpcError } from '@shared/ipc/IpcError'

import { application } from '../core/application'
import { openLocalPath } from '../services/desktop/openOutside'
import { read } from './fileOperations'
import { readByPath, readChunkByPath } from './consistentRead'
import { refusePrivateFiles } from './pageAccess'
import { describeFile, overwritePath } from './pathFiles'
import { ContentCommittedMetadataPendingError, StaleVersionError } from './store/contentCommit'

const files = () => application.get('FileManager')
const trees = () => application.get('DirectoryTreeManager')

const pathOf = (handle: FileHandle) =>
  dispatchHandle(
    handle,
    (id) => files().getPhysicalPath(id),
    (path) => path,
  )

const readMetadata = (handle: FileHandle) =>
  dispatchHandle(handle, (id) => files().getMetadata(id), describeFile)

const writeIfUnchanged = (handle: FileHandle, data: string | Uint8Array, expected: FileVersion) =>
  dispatchHandle(
    handle,
    (id) => files().writeIfUnchanged(id, data, expected).catch(tellPages),
    (path) => overwritePath(path, data, expected),
  )

export const fileHandlers: HandlersOf<typeof fileRequestSchemas> = {
  'file.read': async ({ handle, options }) => {
    if (handle.kind === 'path') await refusePrivateFiles(handle.path)
    return options.mode === 'full'
      ? dispatchHandle(
          handle,
          (id) => files().read(id, options),
          (path) => readByPath(path, options.encoding),
        )
      : dispatchHandle(
          handle,
          (id) => files().readChunk(id, options.offset, options.length),
          (path) => readChunkByPath(path, options.offset, options.length),
        )
  },
  'file.write_if_unchanged': ({ handle, data, expectedVersion }) =>
    writeIfUnchanged(handle, data, expectedVersion),
  'file.edit_if_unchanged': async ({ handle, edit: { at, removed, added }, expectedVersion }) => {
    const file = pathOf(handle)
    if (handle.kind === 'path') await refusePrivateFiles(file)
    // Another version than the expected one is refused when the new text is there.
    const text = await read(file)
    if (!text.startsWith(removed, at)) return null
    const edited = text.slice(0, at) + added + text.slice(at + removed.length)
    return writeIfUnchanged(handle, edited, expectedVersion)
  },
  'file.get_metadata': readMetadata,
  'file.batch_get_metadata': async ({ items }) => {
    // One that can't be read must not cost the list.
    const read = async (handle: FileHandle) => readMetadata(handle)
    return Object.fromEntries(
      await Promise.all(
        items.map(async ({ key, handle }) => [key, await read(handle).catch(() => null)] as const),
      ),
    )
  },
  'file.batch_get_physical_paths': ({ ids }) =>
    Object.fromEntries(ids.map((id) => [id, getPathOrNull(id)] as const)),
  'file.batch_get_dangling_states': (input) => files().batchGetDanglingStates(input),
  'file.batch_create_internal_entries': async ({ items }) => {
    await refusePrivateFiles(...items.flatMap((item) => (item.source === 'path' ? item.path : [])))
    return files().batchCreateInternalEntries(items)
  },
  'file.batch_trash': ({ ids }) => files().trash(ids),
  'file.batch_restore': ({ ids }) => files().restore(ids),
  'file.batch_permanent_delete': ({ ids }) => files().batchPermanentDelete(ids),
  'file.empty_trash': () => files().emptyTrash(),
  'file.rename': ({ id, newName }) => files().rename(id, newName),
  'file.open': (handle) => openLocalPath(pathOf(handle)),
  'file.show_in_folder': (handle) => desktop.showItemInFolder(pathOf(handle)),
  'file.tree.create': ({ rootPath, options }, { senderId }) => {
    const owner = senderId && application.get('WindowManager').getManagedWindow(senderId)
    if (!owner) throw new Error('file.tree.create requires a managed window sender')
    return trees().create(owner, rootPath, options)
  },
  'file.tree.activate': ({ treeId, revision }, { senderId }) =>
    trees().activateTree(treeId, revision, senderId),
  'file.tree.dispose': ({ treeId }, { senderId }) => trees().dispose(treeId, senderId),
  'file.tree.rename': ({ treeId, oldPath, newName }, { senderId }) =>
    trees().rename(treeId, oldPath, newName, senderId),
  'file.tree.look': ({ treeId, folder }, { senderId }) => trees().look(treeId, folder, senderId),
}

function getPathOrNull(id: string) {
  try {
    return files().getPhysicalPath(id)
  } catch {
    return null // There is no such entry.
  }
}

/** The errors that a page tells apart from others. */
function tellPages(error: unknown): never {
  if (error instanceof StaleVersionError) {
    throw new IpcError(fileErrorCodes.STALE_VERSION, error.message)
  }
  if (error instanceof ContentCommittedMetadataPendingError) {
    const { entryId, version } = error
    throw new IpcError(fileErrorCodes.COMMITTED_METADATA_PENDING, error.message, {
      fileEntryId: entryId,
      version,
    })
  }
  throw error
}

/** Runs what fits the kind of the handle. */
function dispatchHandle<Result>(
  handle: FileHandle,
  byEntry: (id: string) => Result,
  byPath: (file: AbsoluteFilePath) => Result,
): Result {
  if (handle.kind === 'entry') return byEntry(handle.entryId)
  if (handle.kind === 'path') return byPath(handle.path)
  throw new Error(`dispatchHandle: unknown handle kind ${JSON.stringify(handle)}`)
}
