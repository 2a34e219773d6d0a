import type { PreferenceKey } from '@shared/data/preference'

import { followDataChanges } from '@renderer/hooks/dataApi'
import { initI18n } from '@renderer/i18n'
import { cacheService } from '@renderer/services/cache/CacheService'
import { dataApiDevtools } from '@renderer/services/dataApi/DataApiDevtools'
import { loggerService } from '@renderer/services/LoggerService'
import { preferenceService } from '@renderer/services/PreferenceService'

import { selectWhatIsRead } from './selectAll'

const logger = loggerService.withContext('Window')

export interface PrepareOptions {
  /** The settings that the first drawing needs, or all of them. */
  preference: 'all' | readonly PreferenceKey[]
}

/** Everything that must be there before a window draws for the first time. */
export async function prepareWindow({ preference }: PrepareOptions): Promise<void> {
  // Screen readers begin to read a page once it is there, and the first key then leads to where they are, away from the
  // field that has the focus. They leave out pages that were opened at a place of their own.
  history.replaceState(history.state, '', '#start')
  dataApiDevtools.exposeControlSurface()
  reportUncaughtErrors()
  for (const event of ['dragover', 'drop'] as const) window.addEventListener(event, refuseDrop)
  window.addEventListener('dragenter', tellWhereDragIs)
  window.addEventListener('mouseup', keepPasteInField)
  window.addEventListener('keydown', leaveToInputMethod, { capture: true })
  selectWhatIsRead()
  hideInputsFromStyles()
  followDataChanges()
  const settings =
    preference === 'all' ? preferenceService.preloadAll() : preferenceService.preload(preference)
  const cache = new Promise<void>((resolve) => void cacheService.onSharedCacheReady(resolve))
  await Promise.all([settings, cache, initI18n()])
}

function reportUncaughtErrors(): void {
  window.addEventListener('error', ({ error, message }) => {
    // No error: what a measurement has changed is measured with the next frame.
    if (!message.startsWith('ResizeObserver loop')) logger.error('Uncaught error', error ?? message)
  })
  window.addEventListener('unhandledrejection', ({ reason }) => logger.error('Unhandled rejection', reason))
}

/**
 * Keeps typed text out of the attribute "value" of inputs, into which React copies it. Style sheets can read attributes, so a
 * theme from the web could send each letter of a typed API key to its author.
 */
function hideInputsFromStyles(): void {
  Object.defineProperty(HTMLInputElement.prototype, 'defaultValue', { get: () => '', set() {} })
}

/** Enter and Escape end the word that an input method is writing, so they must not also send, save or close something. */
function leaveToInputMethod(event: KeyboardEvent): void {
  if (event.isComposing) event.stopImmediatePropagation()
}

const isInField = ({ target }: Event): boolean =>
  target instanceof Element && target.closest('input, textarea, [contenteditable]') !== null

/**
 * On Linux a middle click pastes the selected text into the field that has the focus, wherever the pointer is: also a click
 * that closes a tab or opens a chat in a new one.
 */
function keepPasteInField(event: MouseEvent): void {
  if (event.button === 1 && !isInField(event)) event.preventDefault()
}

/** The browser would open what is dropped beside the places for it. Text belongs into fields, files don't. */
function refuseDrop(event: DragEvent): void {
  const { dataTransfer } = event
  if (event.defaultPrevented || (isInField(event) && !dataTransfer?.types.includes('Files'))) return
  event.preventDefault()
  if (dataTransfer) dataTransfer.dropEffect = 'none'
}

/**
 * A drag that ends with the movement into an element says no more than that, and the browser would open the file. So
 * every place that takes drops hears at once what it would hear with the next movement.
 */
function tellWhereDragIs(event: DragEvent): void {
  if (event.defaultPrevented) return
  const { dataTransfer, clientX, clientY, screenX, screenY } = event
  const place = { dataTransfer, clientX, clientY, screenX, screenY }
  const over = new DragEvent('dragover', { ...place, bubbles: true, cancelable: true, composed: true })
  if (!event.target?.dispatchEvent(over)) event.preventDefault()
}
