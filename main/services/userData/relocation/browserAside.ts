import { mkdirSync, mkdtempSync } from 'node:fs'
import { readdir, rmdir } from 'node:fs/promises'
import path from 'node:path'

import { app } from '@runtime'

import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../../core/application'
import { isNodeError } from '../../core/fs'
import { loggerService } from '../../core/logger'
import { removeTree } from '../removeTree'
import { failUserDataRelocation, readUserDataRelocationState } from './storedRequest'

const logger = loggerService.withContext('UserDataRelocation')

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

/** A browser outlives its program by a moment, so its profile is left to a later start. */
export async function removeOldSessions(): Promise<void> {
  try {
    for (const name of await readdir(sessionRoot())) {
      const owner = Number(/-(\d+)-\w+$/.exec(name)?.[1])
      if (owner && !isRunning(owner)) await removeTree(path.join(sessionRoot(), name))
    }
    await rmdir(sessionRoot())
  } catch (error) {
    const isUsual = isNodeError(error, 'ENOENT') || isNodeError(error, 'ENOTEMPTY')
    if (!isUsual) logger.warn('Old relocation sessions stay', error)
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return isNodeError(error, 'EPERM')
  }
}
