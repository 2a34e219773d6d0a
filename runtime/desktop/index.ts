import { setTimeout as delay } from 'node:timers/promises'

import { refreshDisplays } from './displays'
import { followSystemTheme } from './nativeTheme'

export { desktop } from './desktop'
export { dialogs } from './dialogs/index'
export { displays } from './displays'
export { nativeTheme } from './nativeTheme'

/** A desktop that answers late doesn't hold up the start; its answer counts when it comes. */
const PATIENCE_MS = 500

/**
 * Learns the displays and the colours of the system, so that `displays` and `nativeTheme` answer at once;
 * `app.start` awaits it beside the start of the browser. Headless runs get one display and light colours.
 */
export async function prepareDesktop({ headless }: { headless: boolean }): Promise<void> {
  if (headless) return
  await Promise.race([Promise.all([refreshDisplays(), followSystemTheme()]), delay(PATIENCE_MS)])
}
