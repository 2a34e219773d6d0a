import { app } from '@runtime'

import type { RelocationProgress } from '@shared/ipc/userData'

import { application } from '../../../core/application'
import { loggerService } from '../../../core/logger'
import { explainFailedCopy } from '../freeSpace'
import { canonicalUserData, usesInstalledData } from '../installation'
import { clearTraces } from './artifacts'
import { removeOldSessions } from './browserAside'
import { executeRelocation } from './executeRelocation'
import { RelocationWindow } from './RelocationWindow'
import {
  clearUserDataRelocation,
  commitUserDataRelocation,
  failUserDataRelocation,
  readUserDataRelocationState,
  type RelocationRequest,
} from './storedRequest'

const logger = loggerService.withContext('UserDataRelocation')

/** As often as a bar can be seen to grow. */
const PROGRESS_INTERVAL_MS = 60

/** Moves the user data when that was asked for. "handled": this start was for the move alone. */
export async function runUserDataRelocation(): Promise<'skipped' | 'handled'> {
  const request = readUserDataRelocationState()
  if (!request) {
    if (usesInstalledData()) void Promise.all([clearTraces(canonicalUserData()), removeOldSessions()])
    return 'skipped'
  }
  await app.whenReady()
  let latest: RelocationProgress | undefined
  let isOver = false
  const restart = () => {
    if (latest?.stage === 'failed') clearUserDataRelocation()
    void application.relaunch()
  }
  const window = new RelocationWindow({
    getProgress: () => latest,
    restart,
    // Before the end the work goes on unseen. After it, nobody could end the program any more.
    onClosed: () => isOver && application.forceExit(0),
  })
  const publish = (progress: RelocationProgress) => window.send((latest = progress))

  await window.open()
  if (request.status === 'failed') publish({ ...progressOf(request, 'failed'), error: request.error })
  else await relocate(request, publish)
  isOver = true
  if (!window.isUsable) restart()
  return 'handled'
}

/** The move itself, to its good or bad end; tells every step. */
export async function relocate(
  request: RelocationRequest,
  publish: (progress: RelocationProgress) => void,
): Promise<void> {
  const { from, to, copy } = request
  let lastReport = 0
  publish(progressOf(request, 'preparing'))
  try {
    await executeRelocation(request, {
      onCopied(bytesCopied, bytesTotal) {
        const now = performance.now()
        if (now - lastReport < PROGRESS_INTERVAL_MS) return
        lastReport = now
        publish({ ...progressOf(request, 'copying'), bytesCopied, bytesTotal })
      },
      async commit() {
        publish(progressOf(request, 'committing'))
        await commitUserDataRelocation(to)
      },
    })
    publish(progressOf(request, 'completed'))
    logger.info('userData relocation completed; waiting to relaunch', { from, to, copy })
  } catch (error) {
    const message = explainFailedCopy(error)
    logger.error('userData relocation failed; keeping previous location', { from, to }, error)
    failUserDataRelocation(request, message)
    publish({ ...progressOf(request, 'failed'), error: message })
  }
}

const progressOf = (
  { from, to }: { from: string; to: string },
  stage: RelocationProgress['stage'],
): RelocationProgress => ({ stage, from, to, bytesCopied: 0, bytesTotal: 0 })
