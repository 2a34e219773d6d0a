import { z } from 'zod'

import { defineRoute, nothing } from './define'

/** Each acts on the calling window. */
export const windowRoutes = {
  'window.get_init_data': defineRoute({ input: nothing, output: z.unknown() }),
  'window.minimize': defineRoute({ input: nothing, output: nothing }),
  'window.maximize': defineRoute({ input: nothing, output: nothing }),
  'window.unmaximize': defineRoute({ input: nothing, output: nothing }),
  'window.is_maximized': defineRoute({ input: nothing, output: z.boolean() }),
  /** As the close button does: the window may hide instead. */
  'window.close': defineRoute({ input: nothing, output: nothing }),
  'window.set_full_screen': defineRoute({ input: z.boolean(), output: nothing }),
  'window.main.reload': defineRoute({ input: nothing, output: nothing }),
  /** Answers whether the desktop could do it. */
  'window.sub.set_always_on_top': defineRoute({ input: z.boolean(), output: z.boolean() }),
}

/** A tab on its way from one window to another. */
const movedTabSchema = z.strictObject({
  id: z.string().min(1),
  type: z.enum(['route', 'webview']),
  url: z.string().min(1),
  title: z.string(),
  titleKey: z.string().optional(),
  icon: z.string().optional(),
  isPinned: z.boolean().optional(),
  isDormant: z.boolean().optional(),
  lastAccessTime: z.number().optional(),
  metadata: z.record(z.string(), z.unknown()).optional(),
})
export type MovedTab = z.infer<typeof movedTabSchema>

export const tabRoutes = {
  /** Opens the tab in a window of its own, where it was dropped on the screen. */
  'tab.detach': defineRoute({
    input: movedTabSchema.extend({ droppedAt: z.object({ x: z.number(), y: z.number() }).optional() }),
    output: nothing,
  }),
  /** Moves the calling window's tab back into the main window. */
  'tab.attach': defineRoute({ input: movedTabSchema, output: nothing }),
}

export interface WindowEvents {
  'window.maximized_changed': boolean
  'window.fullscreen_changed': boolean
  /** The window is off the screen until its owner shows it again. */
  'window.hidden': undefined
  /** A window that was kept has a new task; the payload is its new init data. */
  'window.reused': unknown
  /** A tab comes back from a window of its own. */
  'tab.attach_requested': MovedTab
}

/** Init data of a window that shows one tab. */
export interface SubWindowInitData extends Pick<MovedTab, 'url' | 'title' | 'icon' | 'type' | 'isPinned'> {
  tabId: string
}

/** Init data of a main window that was created to take a tab back; acknowledged as a navigation is. */
export interface AttachTabInitData {
  kind: 'tab'
  tab: MovedTab
  requestId: number
}
