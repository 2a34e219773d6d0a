import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('MiniApps')

export function openSiteWindow(url: string): void {
  ipcApi
    .request('webview.open_window', { url })
    .catch((error: unknown) => logger.error('Failed to open a window for a mini app', error))
}
