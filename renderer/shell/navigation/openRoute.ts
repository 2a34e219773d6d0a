import { useEffect, useEffectEvent } from 'react'

import { OPEN_MAIN_ROUTE_EVENT, openRoute } from '@renderer/services/openRoute'

import { DEFAULT_SETTINGS_PATH, normalizeSettingsPath } from './settingsPath'

export { OPEN_MAIN_ROUTE_EVENT, openRoute }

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
