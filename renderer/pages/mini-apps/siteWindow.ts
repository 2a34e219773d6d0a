import type { IpcInput } from '@shared/ipc'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('MiniApps')

export function openSiteWindow(url: string): void {
  ipcApi
    .request('webview.open_window', { url })
    .catch((error: unknown) => logger.error('Failed to open a window for a mini app', error))
}

export function askSite(where: IpcInput<'webview.go'>): void {
  ipcApi
    .request('webview.go', where)
    .catch((error: unknown) => logger.warn('The site did not go where it was sent', error))
}
