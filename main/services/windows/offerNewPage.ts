import { setTimeout as delay } from 'node:timers/promises'

import { type AppWindow, dialogs } from '@runtime'

import { t } from '../../core/i18n'

const ASK_AGAIN_MS = 60_000
const RELOAD = 1

/**
 * A page that hangs hears neither keys nor the close button of its window. So the person is asked beside it, and now
 * and then again. Tells whether they want a new one; it goes by itself once the page answers.
 */
export async function offerNewPage(window: AppWindow): Promise<boolean> {
  const recovery = new AbortController()
  const { signal } = recovery
  const recover = () => recovery.abort()
  const stops = [window.page.on('responsive', recover), window.page.on('crashed', recover)]
  stops.push(window.on('closed', recover))
  try {
    while (!signal.aborted) {
      if (window.isVisible() && !window.isMinimized()) {
        const { response } = await dialogs.showMessageBox(
          {
            type: 'question',
            message: t('dialog.hanging_window.message'),
            detail: t('dialog.hanging_window.detail'),
            buttons: [t('dialog.hanging_window.wait'), t('dialog.hanging_window.reload')],
            cancelId: 0,
            signal,
          },
          window,
        )
        if (response === RELOAD && !signal.aborted) return true
      }
      await delay(ASK_AGAIN_MS, undefined, { signal, ref: false }).catch(() => {}) // It has ended.
    }
    return false
  } finally {
    for (const stop of stops) stop()
  }
}
