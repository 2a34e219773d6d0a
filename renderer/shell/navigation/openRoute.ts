import { useEffect, useEffectEvent } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { DEFAULT_SETTINGS_PATH, normalizeSettingsPath } from './settingsPath'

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

/** Shows a settings page in the one tab that settings have. */
export const openSettingsTab = (path = DEFAULT_SETTINGS_PATH): void => openRoute(normalizeSettingsPath(path))

/** Takes what `openRoute` asks for in this window. */
export function useMainRouteEventBridge(handler: (path: string) => void): void {
  const open = useEffectEvent(handler)
  useEffect(() => {
    const take = (event: Event) => {
      event.preventDefault()
      open((event as CustomEvent<{ path: string }>).detail.path)
    }
    window.addEventListener(OPEN_MAIN_ROUTE_EVENT, take)
    return () => window.removeEventListener(OPEN_MAIN_ROUTE_EVENT, take)
  }, [])
}
