import { ipcApi } from './ipcApi'
import { loggerService } from './LoggerService'

const logger = loggerService.withContext('mainWindowNavigation')

export const OPEN_MAIN_ROUTE_EVENT = 'zentri:open-main-route'

/** Shows an address in the main window, from whichever window; brings that window forward when it is another one. */
export function openRoute(path: string, query: Readonly<Record<string, string>> = {}): void {
  const search = new URLSearchParams(query).toString()
  const target = search ? `${path}?${search}` : path
  const event = new CustomEvent(OPEN_MAIN_ROUTE_EVENT, { detail: { path: target }, cancelable: true })
  if (!window.dispatchEvent(event)) return
  ipcApi
    .request('navigation.open_route_in_main', { path: target })
    .catch((error: unknown) => logger.error('Failed to request main-window navigation', error))
}
