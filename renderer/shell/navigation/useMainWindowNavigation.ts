import type { NavigationInitData } from '@shared/ipc/navigation'
import type { AttachTabInitData, MovedTab } from '@shared/ipc/window'
import { useCallback, useEffect, useEffectEvent, useRef } from 'react'
import { useTranslation } from 'react-i18next'

import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { ipcApi } from '@renderer/services/ipcApi'
import { OPEN_MAIN_ROUTE_EVENT } from '@renderer/services/openRoute'

import { findPage } from '../tabs/pages'
import { useTabActions } from '../tabs/TabsProvider'
import { useWindowInitData } from '../window/useWindowInitData'
import { isSettingsPath, normalizeSettingsPath } from './settingsPath'

type RequestInitData = NavigationInitData | AttachTabInitData

/** Shows a settings path in the one tab that settings have. */
export function useOpenSettingsRoute(): (path: string) => void {
  const { t } = useTranslation()
  const tabs = useTabActions()
  return useCallback(
    (path) => void tabs?.openTab(normalizeSettingsPath(path), { title: t('settings.title') }),
    [tabs, t],
  )
}

/** Opens every address that the main window is asked to show, also one from before its page was there. */
export function useMainWindowNavigation(): void {
  const tabs = useTabActions()
  const openSettings = useOpenSettingsRoute()
  const open = (path: string) => {
    if (isSettingsPath(path)) openSettings(path)
    // Links from outside may name a page that this version doesn't have.
    else if (findPage(path)) tabs?.openTab(path)
  }
  const takeBack = ({ id, url, title, icon, type, isPinned }: MovedTab) =>
    void tabs?.openTab(url, { id, title, icon, type, isPinned })

  useMainRouteEventBridge(open)
  useIpcOn('navigation.open_route_requested', ({ to }) => open(to))
  useIpcOn('tab.attach_requested', takeBack)

  const initData = useWindowInitData<RequestInitData>()
  const handledId = useRef<number>(undefined)
  const handle = useEffectEvent((data: RequestInitData) => {
    if (data.requestId === handledId.current) return
    handledId.current = data.requestId
    if (data.kind === 'tab') takeBack(data.tab)
    else open(data.to)
    // A reload must not open it again; should the main process not hear of it, no harm is done.
    ipcApi.request('navigation.ack_open_route', { requestId: data.requestId }).catch(() => {})
  })
  useEffect(() => {
    if (initData) handle(initData)
  }, [initData])
}

/** Takes what `openRoute` asks for in this window. */
function useMainRouteEventBridge(handler: (path: string) => void): void {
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
