import type { FileBridge, FsBridge } from '@shared/ipc/fileBridge'
import { IpcChannel } from '@shared/ipc/IpcChannel'

import type { PageTransport } from './channels'

/** Files on the disk; each function but two asks the main process on the channel of its name. */
export function createFileApi({ invoke, fileAddress, pathOf }: PageTransport): {
  file: FileBridge
  fs: FsBridge
} {
  const ask =
    <Args extends unknown[], Reply>(channel: IpcChannel) =>
    (...args: Args): Promise<Reply> =>
      invoke<Reply>(channel, ...args)

  return {
    file: {
      createInternalEntry: ask(IpcChannel.File_CreateInternalEntry),
      ensureExternalEntry: ask(IpcChannel.File_EnsureExternalEntry),
      getPhysicalPath: ask(IpcChannel.File_GetPhysicalPath),
      permanentDelete: ask(IpcChannel.File_PermanentDelete),
      runSweep: ask(IpcChannel.File_RunSweep),
      select: ask(IpcChannel.File_Select),
      get: ask(IpcChannel.File_Get),
      open: ask(IpcChannel.File_Open),
      selectFolder: ask(IpcChannel.File_SelectFolder),
      save: ask(IpcChannel.File_Save),
      saveImage: ask(IpcChannel.File_SaveImage),
      write: ask(IpcChannel.File_Write),
      readExternal: ask(IpcChannel.File_ReadExternal),
      createTempFile: ask(IpcChannel.File_CreateTempFile),
      openPath: ask(IpcChannel.File_OpenPath),
      showInFolder: ask(IpcChannel.File_ShowInFolder),
      binaryImage: ask(IpcChannel.File_BinaryImage),
      getPathForFile: pathOf,
      addressOf: fileAddress,
      validateNotesDirectory: ask(IpcChannel.File_ValidateNotesDirectory),
      checkFileName: ask(IpcChannel.File_CheckFileName),
      mkdir: ask(IpcChannel.File_Mkdir),
      move: ask(IpcChannel.File_Move),
      moveDir: ask(IpcChannel.File_MoveDir),
      rename: ask(IpcChannel.File_Rename),
      renameDir: ask(IpcChannel.File_RenameDir),
      deleteExternalFile: ask(IpcChannel.File_DeleteExternalFile),
      deleteExternalDir: ask(IpcChannel.File_DeleteExternalDir),
      batchUploadMarkdown: ask(IpcChannel.File_BatchUploadMarkdown),
      listDirectory: ask(IpcChannel.File_ListDirectory),
      listDirectoryEntries: ask(IpcChannel.File_ListDirectoryEntries),
    },
    fs: {
      read: ask(IpcChannel.Fs_Read) as FsBridge['read'],
      readText: ask(IpcChannel.Fs_ReadText),
    },
  }
}
