import type { HandlersOf } from '@shared/ipc/define'
import type { navigationRoutes } from '@shared/ipc/navigation'
import type { SubWindowInitData, tabRoutes, windowRoutes } from '@shared/ipc/window'

import type { WindowOptions } from '@runtime'

import { application } from '../../core/application'
import { callingWindow } from './callingWindow'
import { acknowledgeRequest, attachTabToMainWindow, openRouteInMainWindow } from './mainWindowRequests'
import { offerNewPage } from './offerNewPage'
import { placeBeside, placeUnder } from './windowBounds'
import { mergeWindowOptions } from './windowOptions'
import { WindowType } from './windowTypes'

export const windowHandlers: HandlersOf<typeof windowRoutes> = {
  'window.get_init_data': (_, context) =>
    application.get('WindowManager').answerInitData(callingWindow(context).id),
  'window.minimize': (_, context) => callingWindow(context).window.minimize(),
  'window.maximize': (_, context) => callingWindow(context).window.maximize(),
  'window.unmaximize': (_, context) => callingWindow(context).window.unmaximize(),
  'window.is_maximized': (_, context) => callingWindow(context).window.isMaximized(),
  'window.close': (_, context) => callingWindow(context).window.close(),
  'window.set_full_screen': (on, context) => callingWindow(context).window.setFullScreen(on),
  // The fatal view of any other window asks for this too, and means itself.
  'window.main.reload': (_, context) => callingWindow(context).window.page.reload(),
  'window.sub.set_always_on_top': (on, context) => {
    const { id, type } = callingWindow(context)
    return type === WindowType.SubWindow && application.get('WindowManager').behavior.setAlwaysOnTop(id, on)
  },
}

export const tabHandlers: HandlersOf<typeof tabRoutes> = {
  'tab.detach': ({ id, url, title, icon, type, isPinned, droppedAt }, context) => {
    const windows = application.get('WindowManager')
    const initData: SubWindowInitData = { tabId: id, url, title, icon, type, isPinned }
    const last = windows.getWindowsByType(WindowType.SubWindow).at(-1) ?? callingWindow(context).window
    const wanted = mergeWindowOptions(WindowType.SubWindow)
    const place = droppedAt ? placeUnder(droppedAt, wanted) : placeBeside(last, wanted)
    openTabWindow(initData, { ...place, title })
  },
  'tab.attach': (tab, context) => {
    const { window, type } = callingWindow(context)
    if (type !== WindowType.SubWindow) throw new Error('Only a tab in a window of its own can move back')
    attachTabToMainWindow(tab)
    window.close() // Its page stores what is typed there, as at every end.
  },
}

const CRASH_LOOP_MS = 60_000

function openTabWindow(initData: SubWindowInitData, options: WindowOptions): void {
  const windows = application.get('WindowManager')
  const window = windows.getWindow(windows.open(WindowType.SubWindow, { initData, options }))!
  const handleHang = async () => {
    if (!(await offerNewPage(window))) return
    const place = window.getBounds()
    window.destroy() // Nothing else reaches it.
    openTabWindow(initData, { ...options, ...place })
  }
  window.page.on('unresponsive', () => void handleHang())
  let lastCrash = -Infinity
  window.page.on('crashed', () => {
    const isLoop = performance.now() - lastCrash <= CRASH_LOOP_MS
    lastCrash = performance.now()
    if (!isLoop) window.page.reload() // Else the browser's own page stays, with its button to try again.
  })
}

export const navigationHandlers: HandlersOf<typeof navigationRoutes> = {
  'navigation.open_route_in_main': ({ path }) => openRouteInMainWindow(path),
  'navigation.ack_open_route': ({ requestId }, context) =>
    acknowledgeRequest(callingWindow(context).id, requestId),
}
