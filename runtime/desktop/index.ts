import { setTimeout as delay } from 'node:timers/promises'

import { refreshDisplays } from './displays'
import { followSystemTheme } from './nativeTheme'
import { setHeadless } from './presence'

export { desktop } from './desktop'
export { dialogs } from './dialogs/index'
export { displays } from './displays'
export { nativeTheme } from './nativeTheme'
export { globalShortcuts } from './shortcuts/index'
export { createTray } from './tray/index'

/** A desktop that answers late doesn't hold up the start; its answer counts when it comes. */
const PATIENCE_MS = 500
const LOOK_MS = 5

/**
 * Learns the displays and the colours of the system, so that `displays` and `nativeTheme` answer at once;
 * `app.start` awaits it beside the start of the browser. Headless runs get one display and light colours.
 */
export async function prepareDesktop({ headless }: { headless: boolean }): Promise<void> {
  setHeadless(headless)
  if (headless) return
  let hasAnswered = false
  void Promise.all([refreshDisplays(), followSystemTheme()]).then(() => (hasAnswered = true))
  // Counted in small steps: while the program loads it keeps the thread, and answers can't be heard.
  for (let waited = 0; !hasAnswered && waited < PATIENCE_MS; waited += LOOK_MS) await delay(LOOK_MS)
}
