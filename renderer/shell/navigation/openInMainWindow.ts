import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('mainWindowNavigation')

/** Shows a route in the main window and brings it forward; for pages in other windows. */
export function openInMainWindow(path: string): void {
  ipcApi
    .request('navigation.open_route_in_main', { path })
    .catch((error: unknown) => logger.error('Failed to request main-window navigation', error))
}
