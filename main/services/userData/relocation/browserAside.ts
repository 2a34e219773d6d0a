import { mkdirSync, mkdtempSync } from 'node:fs'
import { readdir, readlink, rmdir } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import { app } from '@runtime'
import { isHeldOnWindows } from '@runtime/browser/profileLock'

import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../../../core/application'
import { isNodeError } from '../../../core/fs'
import { isProcessRunning } from '../../../core/isProcessRunning'
import { loggerService } from '../../../core/logger'
import { isWin } from '../../../core/platform'
import { removeTree } from '../stubbornFiles'
import { failUserDataRelocation, readUserDataRelocationState } from './storedRequest'

const logger = loggerService.withContext('UserDataRelocation')

const BROWSER_PATIENCE_MS = 10_000

export const sessionRoot = (): string => path.join(application.getPath('app.temp'), 'relocation-session')

/**
 * While the data are copied, the browser that shows it must not write to them: for this run it keeps its profile
 * elsewhere. To be called before it starts.
 */
export function keepBrowserAside(): void {
  const request = readUserDataRelocationState()
  if (request?.status !== 'pending' || !request.copy) return
  const { taskId } = request
  try {
    mkdirSync(sessionRoot(), { recursive: true, mode: 0o700 })
    const sessionDataPath = mkdtempSync(path.join(sessionRoot(), `${taskId}-${process.pid}-`))
    app.setPath('sessionData', sessionDataPath)
    logger.info('Prepared isolated sessionData for userData relocation', { sessionDataPath })
  } catch (error) {
    logger.error('Could not prepare isolated sessionData; failing relocation', { taskId }, error)
    failUserDataRelocation(request, `failed to prepare isolated sessionData: ${getErrorMessage(error)}`)
  }
}

/** The browser of the last run may still be putting its profile in order, which is about to be copied. */
export async function letLastBrowserEnd(userData: string): Promise<void> {
  const profile = path.join(userData, 'Browser')
  for (const giveUpAt = Date.now() + BROWSER_PATIENCE_MS; Date.now() < giveUpAt; await delay(50)) {
    if (!(await isInUse(profile))) return
  }
}

/**
 * In doubt yes, unlike the runtime, which looks whether the process is that browser: it may know the profile by
 * another path, and a wait in vain is better than a copy of half-written files.
 */
export async function isInUse(profile: string): Promise<boolean> {
  if (isWin) return isHeldOnWindows(profile)
  // "host-process"
  const lock = await readlink(path.join(profile, 'SingletonLock')).catch(() => '')
  const owner = Number(/-(\d+)$/.exec(lock)?.[1])
  return owner > 0 && isProcessRunning(owner)
}

/** A browser outlives its program by a moment, so its profile is left to a later start. */
export async function removeOldSessions(): Promise<void> {
  try {
    for (const name of await readdir(sessionRoot())) {
      const owner = Number(/-(\d+)-\w+$/.exec(name)?.[1])
      if (owner && !isProcessRunning(owner)) await removeTree(path.join(sessionRoot(), name))
    }
    await rmdir(sessionRoot())
  } catch (error) {
    const isUsual = isNodeError(error, 'ENOENT') || isNodeError(error, 'ENOTEMPTY')
    if (!isUsual) logger.warn('Old relocation sessions stay', error)
  }
}
