import type { Page } from '@runtime'

import { isWebAddress, whyUnsafeExternalUrl } from '@shared/utils/externalUrl'

import { isAppRendererUrl } from '../../core/ipc/sender'
import { loggerService } from '../../core/logger'
import { openWebsite } from '../desktop/openOutside'

const logger = loggerService.withContext('ForeignPages')

/** A page of our own stays what it is: every other address opens outside, in the program it belongs to. */
export function guardOwnPage(page: Page): void {
  page.on('will-navigate', (request) => {
    if (isAppRendererUrl(request.url)) return
    request.prevent()
    // The window manager has already sent web addresses to the browser.
    if (!isWebAddress(request.url)) openOrRefuse(request.url)
  })
  page.setWindowOpenHandler(({ url }) => {
    openOrRefuse(url)
    return 'deny'
  })
}

/**
 * For a window that shows somebody else's page, where people sign in for instance. Services let them do that with
 * another one, which has a dialog of its own and answers the page; all other links open outside.
 */
export function guardForeignPage(page: Page): void {
  page.setWindowOpenHandler(({ url, isDialog }) => {
    if (isDialog && isWebAddress(url)) return 'allow'
    openOrRefuse(url)
    return 'deny'
  })
  page.on('window-opened', (child) => guardForeignPage(child.page))
}

/** Whatever a page links to leaves the application, or nothing happens. */
export function openOrRefuse(url: string): void {
  if (whyUnsafeExternalUrl(url)) logger.warn(`Blocked navigation to untrusted URL scheme: ${url}`)
  else openWebsite(url).catch((error: unknown) => logger.warn(`Could not open ${url}`, error))
}
