import { randomUUID } from 'node:crypto'

import { desktop } from '@runtime'

import type { HandlersOf } from '@shared/ipc/define'
import type { AppNotification, notificationRoutes } from '@shared/ipc/notification'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import { openRouteInMainWindow } from '../windows/mainWindowRequests'
import { WindowType } from '../windows/windowTypes'

const logger = loggerService.withContext('NotificationService')

const notificationService = {
  /** Whoever sends has asked the settings whether the person wants it. A click leads back to the main window. */
  async sendNotification(notification: AppNotification): Promise<void> {
    const { title, message, silent } = notification
    try {
      await desktop.notify({ title, body: message, silent, onClick: () => follow(notification) })
    } catch (error) {
      logger.warn('The desktop shows no notification', error)
    }
  },
}

/** For whoever is busy elsewhere: nothing while one of our windows is in use, or when the settings don't want it. */
export function notifyAbsentUser(
  source: 'assistant' | 'knowledge',
  notice: Pick<AppNotification, 'title' | 'message' | 'path'>,
): void {
  if (!application.get('PreferenceService').get(`app.notification.${source}.enabled`)) return
  if (application.getReady('WindowManager')?.isInUse() !== false) return
  void notificationService.sendNotification({
    id: randomUUID(),
    type: 'success',
    timestamp: Date.now(),
    source,
    ...notice,
  })
}

function follow(notification: AppNotification): void {
  if (notification.path) openRouteInMainWindow(notification.path)
  else application.get('MainWindowService').showMainWindow()
  application.get('IpcApiService').broadcastToType(WindowType.Main, 'notification.clicked', notification)
}

export const notificationHandlers: HandlersOf<typeof notificationRoutes> = {
  'notification.send': notificationService.sendNotification,
}
