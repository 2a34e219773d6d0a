import type { PreferenceKey } from '@shared/data/preference'

import { followDataChanges } from '@renderer/hooks/dataApi'
import { initI18n } from '@renderer/i18n'
import { dataApiDevtools } from '@renderer/services/dataApi/DataApiDevtools'
import { loggerService } from '@renderer/services/LoggerService'
import { preferenceService } from '@renderer/services/PreferenceService'

const logger = loggerService.withContext('Window')

export interface PrepareOptions {
  /** The settings that the first drawing needs, or all of them. */
  preference: 'all' | readonly PreferenceKey[]
}

/** Everything that must be there before a window draws for the first time. */
export async function prepareWindow({ preference }: PrepareOptions): Promise<void> {
  dataApiDevtools.exposeControlSurface()
  reportUncaughtErrors()
  for (const event of ['dragover', 'drop'] as const) window.addEventListener(event, refuseDrop)
  followDataChanges()
  const settings =
    preference === 'all' ? preferenceService.preloadAll() : preferenceService.preload(preference)
  await Promise.all([settings, initI18n()])
}

function reportUncaughtErrors(): void {
  window.addEventListener('error', ({ error, message }) => logger.error('Uncaught error', error ?? message))
  window.addEventListener('unhandledrejection', ({ reason }) => logger.error('Unhandled rejection', reason))
}

/** The browser would open what is dropped beside the places for it. Text belongs into fields, files don't. */
function refuseDrop(event: DragEvent): void {
  const { target, dataTransfer } = event
  const isField = target instanceof Element && target.closest('input, textarea, [contenteditable]')
  if (event.defaultPrevented || (isField && !dataTransfer?.types.includes('Files'))) return
  event.preventDefault()
  if (dataTransfer) dataTransfer.dropEffect = 'none'
}
