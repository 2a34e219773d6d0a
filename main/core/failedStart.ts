import { app, dialogs } from '@runtime'
import { findBrowser } from '@runtime/browser/findBrowser'
import { findForbiddingRule } from '@runtime/browser/policies'

import { application } from './application'
import { STARTER } from './installation/installation'
import { isOnTrial, postponeTrial } from './installation/trial'
import { loggerService } from './logger'
import { isDev } from './platform'
import { PROGRAM_NAME } from './program'
import { explainFailedStart } from './startDialogs'
import { tellBySystem } from './tellBySystem'

const logger = loggerService.withContext('Main')

const SECOND_TRY = 'VORELITH_SECOND_TRY'
const isSecondTry = SECOND_TRY in process.env
// Not passed on, because child processes may be other copies of this program.
delete process.env[SECOND_TRY]

/**
 * Ends the program after a failed start and tells the user why: in a window, or without `canShowWindows` in a dialog of
 * the system.
 */
export async function endFailedStart(error: unknown, canShowWindows = app.isReady): Promise<never> {
  logger.error('The start failed', error)
  if (hasStartedAnew(error) && !isSecondTry && !isDev) {
    postponeTrial()
    process.env[SECOND_TRY] = 'yes'
    return application.relaunch()
  }
  const title = `${PROGRAM_NAME} could not start`
  if (isOnTrial()) return application.forceExit(1) // The previous version is restored.
  if (canShowWindows) {
    await dialogs.showMessageBox({
      type: 'error',
      title: 'Unable to Start',
      message: `${title}.`,
      detail: explainFailedStart(error),
      buttons: ['Exit'],
    })
  } else if (STARTER) {
    await tellBySystem(title, [explainFailedStart(error), ...explainRule()].join('\n\n'))
  }
  return application.forceExit(1)
}

function explainRule(): string[] {
  const rule = findForbiddingRule(findBrowser() ?? '')
  if (!rule) return []
  return [
    `An administrator of this computer has set the rule "${rule}" for the browser, and ${PROGRAM_NAME} can't be shown in it. Another browser may work: Chromium, Google Chrome, Microsoft Edge or Brave.`,
  ]
}

/** Whether the browser has exited to install an update of its own, after which it restarts without this program. */
const hasStartedAnew = (error: unknown): boolean => (error as { exitCode?: unknown }).exitCode === 0
