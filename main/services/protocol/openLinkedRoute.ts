import { isNavigableRoute } from '@shared/navigation/navigableRoutes'

import { loggerService } from '../../core/logger'
import { openRouteInMainWindow } from '../windows/mainWindowRequests'

const logger = loggerService.withContext('ProtocolService')

/** Only the program itself may open the questions about servers that a link wants to install. */
const INTERNAL_PARAMETERS = ['protocolInstall', 'protocolInstallRequestId']

/** "zentristudio://navigate/settings/provider" shows that page in the main window. */
export function openLinkedRoute({ pathname, search, searchParams }: URL): void {
  const path = pathname || '/'
  if (!isNavigableRoute(path)) return logger.warn(`Blocked navigation to disallowed route: ${path}`)
  if (INTERNAL_PARAMETERS.some((name) => searchParams.has(name)))
    return logger.warn('Blocked navigation with internal MCP install parameters')
  openRouteInMainWindow(path + search)
}
