import { z } from 'zod'

import { defineRoute, nothing } from './define'

export const navigationRoutes = {
  /** Opens a path of the application in the main window and brings it forward. */
  'navigation.open_route_in_main': defineRoute({
    input: z.strictObject({ path: z.string().min(1) }),
    output: nothing,
  }),
  /** Confirms that the page has handled its init data, so that a reload does not repeat it. */
  'navigation.ack_open_route': defineRoute({
    input: z.strictObject({ requestId: z.int() }),
    output: nothing,
  }),
}

export interface NavigationEvents {
  'navigation.open_route_requested': { to: string }
}

/** Init data of a main window that was created to open a path. */
export interface NavigationInitData {
  kind: 'navigation'
  to: string
  requestId: number
}
