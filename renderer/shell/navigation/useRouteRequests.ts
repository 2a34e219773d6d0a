import type { NavigationInitData } from '@shared/ipc/navigation'
import type { AttachTabInitData } from '@shared/ipc/window'
import { useEffect, useEffectEvent, useRef } from 'react'

import { useIpcOn } from '@renderer/hooks/useIpcOn'
import { ipcApi } from '@renderer/services/ipcApi'

import { useWindowInitData } from '../window/useWindowInitData'

type RequestInitData = NavigationInitData | AttachTabInitData

/** Opens each route that the main window is asked to show, also one from before its page was there. */
export function useRouteRequests(open: (url: string) => void): void {
  useIpcOn('navigation.open_route_requested', ({ to }) => open(to))
  useIpcOn('tab.attach_requested', ({ url }) => open(url))

  const initData = useWindowInitData<RequestInitData>()
  const handledId = useRef<number>(undefined)
  const handle = useEffectEvent((data: RequestInitData) => {
    if (data.requestId === handledId.current) return
    handledId.current = data.requestId
    open(data.kind === 'tab' ? data.tab.url : data.to)
    // A reload must not open it again; should the main process not hear of it, no harm is done.
    ipcApi.request('navigation.ack_open_route', { requestId: data.requestId }).catch(() => {})
  })
  useEffect(() => {
    if (initData) handle(initData)
  }, [initData])
}
