import fs from 'node:fs/promises'
import path from 'node:path'

import { desktop } from '@runtime'

import {
  AbsoluteFilePathSchema,
  fileUrlToPath,
  isReadableDocument,
  sanitizeFilename,
} from '@shared/data/file'
import type { FileBridge } from '@shared/ipc/fileBridge'
import { IpcChannel } from '@shared/ipc/IpcChannel'

import { application } from '../core/application'
import { atomicWriteFile } from '../core/atomicFiles/atomicWrite'
import { expandHome } from '../core/fs'
import { BaseService, Injectable } from '../core/lifecycle'
import { openLocalPath } from '../services/desktop/openOutside'
import { readDocument } from './documents/readDocument'
import { openFile, saveFile, saveImage, selectFiles, selectFolder } from './fileDialogs'
import { exists, findOverwriteTarget, read } from './fileOperations'
import { listDirectory, listDirectoryEntries } from './listing/listDirectory'
import { refusePrivateFiles } from './pageAccess'
import { describePickedFile, trashPath } from './pathFiles'
import { findFreeName, importMarkdown, isNotesFolder, makeFolder, moveTo, renameTo } from './personalFiles'
import { assertOutsideManagedStorageMutation } from './store/blobs'
import { readTextFileWithAutoEncoding } from './textDecoding'

type Bridged = Extract<keyof FileBridge, string>

/** Answers `window.api.file` and `window.api.fs`, but for what concerns the entries of the file store. */
@Injectable('FileStorage')
export class FileStorage extends BaseService {
  protected override onInit(): void {
    this.ipcHandle(IpcChannel.File_Select, ({ sender }, options) => selectFiles(sender, options))
    this.ipcHandle(IpcChannel.File_SelectFolder, ({ sender }, options) => selectFolder(sender, options))
    this.ipcHandle(IpcChannel.File_Open, ({ sender }, options) => openFile(sender, options))
    this.ipcHandle(IpcChannel.File_Save, ({ sender }, name, text, options) =>
      saveFile(sender, name, text, options),
    )
    this.ipcHandle(IpcChannel.File_SaveImage, ({ sender }, name, image) => saveImage(sender, name, image))

    this.answer('get', async (file) => ((await exists(file)) ? describePickedFile(file) : null))
    this.answer('write', write)
    this.answer('readExternal', readExternal)
    this.answer('createTempFile', createTempFile)
    this.answer('binaryImage', readStoredImage)
    this.answer('openPath', openLocalPath)
    this.answer('showInFolder', showInFolder)
    this.answer('listDirectory', listDirectory)
    this.answer('listDirectoryEntries', listDirectoryEntries)

    this.answer('validateNotesDirectory', isNotesFolder)
    this.answer('checkFileName', findFreeName)
    this.answer('mkdir', makeFolder)
    this.answer('move', (source, target) => moveTo(source, target, 'file'))
    this.answer('moveDir', (source, target) => moveTo(source, target, 'directory'))
    this.answer('rename', (file, newName) => renameTo(file, newName, 'file'))
    this.answer('renameDir', (folder, newName) => renameTo(folder, newName, 'directory'))
    this.answer('deleteExternalFile', trashPath)
    this.answer('deleteExternalDir', trashPath)
    this.answer('batchUploadMarkdown', importMarkdown)

    this.ipcHandle(IpcChannel.Fs_Read, async (_event, file: string, encoding?: BufferEncoding) =>
      fs.readFile(await toReadable(file), encoding ?? null),
    )
    this.ipcHandle(IpcChannel.Fs_ReadText, async (_event, file: string) =>
      readTextFileWithAutoEncoding(await toReadable(file)),
    )
  }

  /** Under the channel that the bridge gives the function. */
  private answer<Name extends Bridged>(name: Name, handler: FileBridge[Name]): void {
    const channel = `File_${name[0]!.toUpperCase()}${name.slice(1)}`
    const call = handler as (...args: unknown[]) => unknown
    this.ipcHandle(channel, (_event, ...args: unknown[]) => call(...args))
  }
}

async function toReadable(file: string): Promise<string> {
  const target = file.startsWith('file://') ? fileUrlToPath(file) : file
  await refusePrivateFiles(target)
  return target
}

async function write(target: string, content: string | Uint8Array): Promise<void> {
  await assertOutsideManagedStorageMutation(target)
  const known = (await exists(target)) ? await findOverwriteTarget(target) : undefined
  await atomicWriteFile(known?.file ?? target, content, known?.options)
}

/** The text of a document, or of a file that holds text. */
async function readExternal(file: string, detectEncoding = false): Promise<string> {
  await refusePrivateFiles(file)
  const ext = path.extname(file).slice(1)
  if (isReadableDocument(ext)) return readDocument(file)
  return detectEncoding ? readTextFileWithAutoEncoding(file) : read(file)
}

async function createTempFile(name: string) {
  const folder = await fs.mkdtemp(path.join(application.getPath('app.temp'), 'new-'))
  return AbsoluteFilePathSchema.parse(path.join(folder, sanitizeFilename(path.basename(name)) || 'file'))
}

async function showInFolder(typed: string): Promise<void> {
  const target = path.resolve(expandHome(typed))
  if (!(await exists(target))) throw new Error(`File or folder does not exist: ${target}`)
  await desktop.showItemInFolder(target)
}

async function readStoredImage(storedName: string): Promise<{ data: Uint8Array; mime: string }> {
  // A name, and no way out of the store's folder.
  if (!storedName || /[/\\\0]|^\.\.?$/.test(storedName)) throw new Error(`Not a stored file: ${storedName}`)
  return read(path.join(application.getPath('feature.files.data'), storedName), { encoding: 'binary' })
}
