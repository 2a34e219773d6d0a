import '@runtime/instance/earlyEnd.js'

import { existsSync, mkdirSync } from 'node:fs'
import path from 'node:path'
import { setImmediate } from 'node:timers/promises'

import { app, messages } from '@runtime'
import { releaseSingleInstanceLock } from '@runtime/instance'

import { application } from './core/application'
import { parseCommandLine } from './core/commandLine'
import { DIAGNOSTICS_ENABLED } from './core/diagnostics'
import { endFailedStart } from './core/failedStart'
import { STARTER } from './core/installation/installation'
import { passTrial, postponeTrial } from './core/installation/trial'
import { devServerUrl } from './core/ipc/sender'
import { loggerService } from './core/logger'
import { LOGS_DIR } from './core/paths'
import { isDev, isPackaged } from './core/platform'
import {
  configureRuntimeSwitches,
  installProcessErrorHandlers,
  watchForHangingPages,
} from './core/prepareRuntime'
import { PROGRAM_NAME, PROGRAM_ROOT, PROGRAM_VERSION } from './core/program'
import { resolveUserDataLocation } from './core/userDataLocation'
import { runDataReset } from './services/userData/dataReset'
import { noteEarlierFiles } from './services/userData/ownEntries'
import { keepBrowserAside } from './services/userData/relocation/browserAside'

const logger = loggerService.withContext('Main')

/**
 * Prepares the process and sets the browser going; the services load while it starts. The order matters: the
 * lock lies in the user data, and nothing may touch them before it is taken.
 */
async function main(): Promise<void> {
  app.setPath('logs', LOGS_DIR)
  loggerService.open({
    folder: LOGS_DIR,
    level: isDev || DIAGNOSTICS_ENABLED ? 'silly' : 'info',
    consoleLevel: isDev ? 'info' : 'error',
  })
  installProcessErrorHandlers()
  logger.info(
    `${PROGRAM_NAME} ${PROGRAM_VERSION} starts (process ${process.pid}, ${process.platform} ${process.arch}, Node.js ${process.version})`,
  )

  if (STARTER) app.setPath('exe', STARTER)
  const options = parseCommandLine(process.argv.slice(2))
  resolveUserDataLocation(options.userDataDir)
  const userData = app.getPath('userData')
  mkdirSync(userData, { recursive: true, mode: 0o700 })
  if (!(await app.requestSingleInstanceLock(userData))) {
    postponeTrial()
    app.exit(0)
  }
  noteEarlierFiles(userData)
  application.initPathRegistry()
  runDataReset()
  keepBrowserAside()

  configureRuntimeSwitches()
  watchForHangingPages()
  void messages.whenAsked().then(passTrial)
  const runtime = app.start({
    name: PROGRAM_NAME,
    version: PROGRAM_VERSION,
    isPackaged,
    pagesRoot: path.join(PROGRAM_ROOT, 'dist/renderer'),
    browserProfile: path.join(app.getPath('sessionData'), 'Browser'),
    headless: options.headless,
    debugPort: options.debugPort,
    devServer: devServerUrl(),
    environment: {
      NODE_ENV: isDev ? 'development' : 'production',
      ZS_DIAGNOSTICS: process.env.ZS_DIAGNOSTICS,
    },
    traceHangs: DIAGNOSTICS_ENABLED,
  })
  runtime.catch(() => {}) // startApp hears of it; until it is loaded, nobody does.

  // One turn in which the runtime launches the browser: it starts while the services load and take the thread.
  await setImmediate()
  const { startApp } = await import('./startApp')
  await startApp(runtime)
}

/** For a launcher that would change our files: true when the program runs already, and shows itself now. */
export async function handOver(): Promise<boolean> {
  resolveUserDataLocation(parseCommandLine(process.argv.slice(2)).userDataDir)
  const userData = app.getPath('userData')
  if (!existsSync(userData)) return false
  const isFirst = await app.requestSingleInstanceLock(userData)
  if (isFirst) releaseSingleInstanceLock()
  return !isFirst
}

/** Loading this file does nothing yet: `npm start` does so while it looks for changed sources. */
export const run = (): Promise<void> => main().catch((error: unknown) => endFailedStart(error))
