import path from 'node:path'

import type { Page } from '@runtime'

import { application } from '../../core/application'
import { devServerUrl } from '../../core/ipc/sender'
import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('WindowManager')

/** The script that gives a page its way to this process; absent: the standard one, empty: none. */
export function bridgePath(script = 'index.js'): string | undefined {
  return script ? path.join(application.getPath('app.root'), 'bridge', script) : undefined
}

/** Loads a built page, or the live one of the development server. A failure leaves the window open. */
export async function loadPage(page: Page, htmlPath: string, windowId: string): Promise<void> {
  const server = devServerUrl()
  const target = server
    ? { url: new URL(htmlPath, server).href }
    : { filePath: path.join(application.getPath('app.root'), 'renderer', htmlPath) }
  logger.debug(target.url ? 'Loading dev server' : 'Loading production build', { windowId, ...target })
  try {
    await (target.url ? page.loadURL(target.url) : page.loadFile(target.filePath!))
  } catch (error) {
    if (page.isDestroyed()) return // Closed before it had loaded.
    logger.error('Failed to load window content', { windowId, ...target, error })
  }
}
