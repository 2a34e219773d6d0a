import { z } from 'zod'

import { defineRoute, nothing } from './define'

/** A notification of the desktop, outside the application's windows. */
const notificationSchema = z.strictObject({
  id: z.string(),
  type: z.enum(['info', 'success', 'warning', 'error']),
  title: z.string(),
  message: z.string().optional(),
  silent: z.boolean().optional(),
  timestamp: z.number(),
  /** Subject of the notification, such as "backup". */
  source: z.string(),
  /** The route that a click opens in the main window. */
  path: z.string().optional(),
})
export type AppNotification = z.infer<typeof notificationSchema>

export const notificationRoutes = {
  'notification.send': defineRoute({ input: notificationSchema, output: nothing }),
}

export interface NotificationEvents {
  /** The user clicked a notification; the main window is already coming to the front. */
  'notification.clicked': AppNotification
}
