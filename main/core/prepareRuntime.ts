import { app, type Page, setErrorHook } from '@runtime'

import { bootConfigService } from './bootConfig'
import { loggerService } from './logger'
import { isDev, isLinux, isWin } from './platform'

const logger = loggerService.withContext('Application')

/** Sets the command line switches of the browser. Call it before the browser starts. */
export function configureRuntimeSwitches(): void {
  if (bootConfigService.get('app.disable_hardware_acceleration')) app.disableHardwareAcceleration()
  if (isWin) app.appendSwitch('wm-window-animations-disabled')
  if (isLinux) {
    app.appendSwitch('class', 'Vorelith')
    app.appendSwitch('name', 'Vorelith')
  }
  const features = [
    'DocumentPolicyIncludeJSCallStacksInCrashReports',
    'EarlyEstablishGpuChannel',
    'EstablishGpuChannelAsync',
    'PageAllocatorRetryOnCommitFailure',
  ]
  if (isLinux && process.env.XDG_SESSION_TYPE === 'wayland') features.push('GlobalShortcutsPortal')
  app.appendSwitch('enable-features', features.join(','))
}

/** Logs all errors that no code has handled. */
export function installProcessErrorHandlers(): void {
  setErrorHook((error, doing) => logger.error(`The runtime failed at ${doing}`, error))
  // The terminal from which the program was started may close before it ends.
  for (const console of [process.stdout, process.stderr]) console.on('error', () => {})
  if (isDev) return
  // Only logs the error: the process ends as it would without this.
  process.on('uncaughtExceptionMonitor', (error) => logger.error('Uncaught Exception:', error))
  process.on('unhandledRejection', (reason, operation) =>
    logger.error('Unhandled Rejection at:', operation, 'reason:', reason),
  )
}

/** Logs when a page hangs, and with ZS_DIAGNOSTICS also its call stack. */
export function watchForHangingPages(): void {
  app.on('page-created', (page) => page.on('unresponsive', () => void reportHang(page)))
}

async function reportHang(page: Page): Promise<void> {
  logger.error('Renderer unresponsive start')
  try {
    const stack = await page.collectCallStack()
    if (stack) logger.error(`Renderer unresponsive call stack\n ${stack}`)
  } catch (error) {
    logger.warn('The call stack of the hanging page cannot be read', error)
  }
}
