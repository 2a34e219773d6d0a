import type { Page } from '@runtime'

import { whyUnsafeExternalUrl } from '@shared/utils/externalUrl'

import { loggerService } from '../../core/logger'
import { isWebAddress, openWebsite } from '../desktop/openOutside'

const logger = loggerService.withContext('ForeignPages')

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
