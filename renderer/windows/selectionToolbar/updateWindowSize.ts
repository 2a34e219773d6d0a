import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

const logger = loggerService.withContext('SelectionToolbar')

/** Tells the main process how large the window must be for all that it shows. */
export function updateWindowSize(given?: HTMLElement | null): void {
  const root = document.getElementById('root')
  const element = given ?? root?.firstElementChild ?? root
  if (!element) return logger.error('Toolbar content element not found')
  const { width, height } = element.getBoundingClientRect()
  const { marginLeft, marginRight, marginTop, marginBottom } = getComputedStyle(element)
  const [left, right, top, bottom] = [marginLeft, marginRight, marginTop, marginBottom].map(
    (margin) => Number.parseFloat(margin) || 0,
  ) as [number, number, number, number]
  ipcApi
    .request('selection.determine_toolbar_size', {
      width: Math.ceil(width + left + right),
      height: Math.ceil(height + top + bottom),
    })
    .catch((error: unknown) => logger.error('The window did not take its size', error))
}
