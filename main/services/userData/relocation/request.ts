import { randomUUID } from 'node:crypto'

import type { RelocationReason } from '@shared/ipc/userData'

import { application } from '../../../core/application'
import { loggerService } from '../../../core/logger'
import { canonicalUserData, usesInstalledData } from '../installation'
import { assertModeFits, assertRelocationPaths, assertTargetTakesData } from './checks'
import { canonicalPath } from './places'
import { RelocationValidationError } from './RelocationValidationError'
import { persistOrUndo, type RelocationRequest } from './storedRequest'

const logger = loggerService.withContext('UserDataRelocation')

export async function inspectUserDataRelocationTarget(
  target: string,
): Promise<{ valid: true; targetEmpty: boolean } | { valid: false; reason: RelocationReason }> {
  try {
    const { isEmpty } = await assertRelocationPaths(application.getPath('app.userdata'), target)
    await assertTargetTakesData(target)
    return { valid: true, targetEmpty: isEmpty }
  } catch (error) {
    if (error instanceof RelocationValidationError) return { valid: false, reason: error.reason }
    throw error
  }
}

/** The move takes place when the program starts again; until then nothing changes. */
export async function requestUserDataRelocation(target: string, copy: boolean): Promise<void> {
  if (!usesInstalledData()) {
    throw new Error('The data folder of this run was chosen at its start and cannot be moved')
  }
  const taskId = randomUUID()
  const facts = await assertRelocationPaths(application.getPath('app.userdata'), target, {
    newTaskId: taskId,
  })
  await assertModeFits(copy, target, facts)
  await assertTargetTakesData(target)
  const from = canonicalUserData()
  const request: RelocationRequest = {
    status: 'pending',
    taskId,
    from,
    to: await canonicalPath(target),
    copy,
  }
  persistOrUndo({ 'temp.user_data_relocation': request })
  logger.info('userData relocation requested; relaunch required', request)
}
