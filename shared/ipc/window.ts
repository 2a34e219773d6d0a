import { z } from 'zod'

import { defineRoute, nothing } from './define'

/** Operations on the calling window. */
export const windowRoutes = {
  'window.get_init_data': defineRoute({ input: nothing, output: z.unknown() }),
  'window.minimize': defineRoute({ input: nothing, output: nothing }),
  'window.maximize': defineRoute({ input: nothing, output: nothing }),
  'window.unmaximize': defineRoute({ input: nothing, output: nothing }),
  'window.is_maximized': defineRoute({ input: nothing, output: z.boolean() }),
  /** Like the close button: the window may be hidden instead. */
  'window.close': defineRoute({ input: nothing, output: nothing }),
  'window.set_full_screen': defineRoute({ input: z.boolean(), output: nothing }),
  'window.main.reload': defineRoute({ input: nothing, output: nothing }),
  /** Returns whether the desktop supports it. */
  'window.sub.set_always_on_top': defineRoute({ input: z.boolean(), output: z.boolean() }),
}

/** A tab that is being moved from one window to another. */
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
  /** Opens the tab in a window of its own, at the position where it was dropped. */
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
  /** The window was hidden until its owner shows it again. */
  'window.hidden': undefined
  /** A hidden window is reused for a new task; the payload is its new init data. */
  'window.reused': unknown
  /** A tab returns from a window of its own. */
  'tab.attach_requested': MovedTab
}

/** Init data of a window that shows one tab. */
export interface SubWindowInitData extends Pick<MovedTab, 'url' | 'title' | 'icon' | 'type' | 'isPinned'> {
  tabId: string
}

/** Init data of a main window that was created to take a tab back; acknowledged with "navigation.ack_open_route". */
export interface AttachTabInitData {
  kind: 'tab'
  tab: MovedTab
  requestId: number
}
