import { fileErrorCodes, type FileHandle } from '@shared/data/file'
import { IpcError } from '@shared/ipc/IpcError'

import { ipcApi } from './ipcApi'
import { loggerService } from './LoggerService'

const logger = loggerService.withContext('safeOpen')

/** Opens a file with its default program; one that would run itself is only shown in its folder. */
export async function safeOpen(handle: FileHandle): Promise<void> {
  try {
    await ipcApi.request('file.open', handle)
  } catch (error) {
    if (!(error instanceof IpcError) || error.code !== fileErrorCodes.OPEN_BLOCKED_UNSAFE_TYPE) {
      logger.error('Failed to open file', error)
      throw error
    }
    logger.warn('Blocked unsafe default-open; falling back to show in folder', handle)
    await showInFolder(handle)
  }
}

async function showInFolder(handle: FileHandle): Promise<void> {
  try {
    await ipcApi.request('file.show_in_folder', handle)
  } catch (error) {
    logger.error('Failed to show blocked file in folder', error)
    throw error
  }
}
