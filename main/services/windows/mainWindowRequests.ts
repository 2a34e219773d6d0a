import type { IpcEvent, IpcEvents } from '@shared/ipc'
import type { NavigationInitData } from '@shared/ipc/navigation'
import type { AttachTabInitData, MovedTab } from '@shared/ipc/window'

import { application } from '../../core/application'
import { WindowType } from './windowTypes'

/** Opens a path of the application in the main window, whether or not there is one, and shows it. */
export function openRouteInMainWindow(to: string): void {
  request('navigation.open_route_requested', { to }, { kind: 'navigation', to })
}

/** The page itself shows a settings path in its settings tab. */
export const openSettingsInMainWindow = openRouteInMainWindow

/** Gives a tab that had a window of its own back to the main window. */
export function attachTabToMainWindow(tab: MovedTab): void {
  request('tab.attach_requested', tab, { kind: 'tab', tab })
}

/** The page has done what it was created for: a reload finds nothing to repeat. What was asked since comes next. */
export function acknowledgeRequest(windowId: string, requestId: number): void {
  const windows = application.get('WindowManager')
  const initData = windows.getInitData(windowId) as RequestInitData | undefined
  if (initData?.requestId !== requestId) return
  windows.clearInitData(windowId)
  for (const ask of waiting.splice(0)) ask()
}

type RequestInitData = NavigationInitData | AttachTabInitData
type WithoutId<T> = T extends unknown ? Omit<T, 'requestId'> : never

let nextRequestId = 1
/** Requests for a page that is still starting for an earlier one. */
const waiting: (() => void)[] = []

/** An event reaches a page that listens; one that is only starting, or created for this, reads its init data. */
function request<Event extends IpcEvent>(
  event: Event,
  payload: IpcEvents[Event],
  initData: WithoutId<RequestInitData>,
): void {
  const windows = application.get('WindowManager')
  const [window] = windows.getWindowsByType(WindowType.Main)
  const windowId = window && !window.isDestroyed() && windows.getWindowId(window)
  if (windowId && windows.hasAskedForInitData(windowId)) {
    application.get('IpcApiService').send(windowId, event, payload)
    application.get('MainWindowService').showMainWindow()
  } else if (windowId && windows.getInitData(windowId)) {
    waiting.push(() => request(event, payload, initData))
  } else {
    application.get('MainWindowService').showMainWindow({ ...initData, requestId: nextRequestId++ })
  }
}
