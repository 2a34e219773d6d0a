import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import path from 'node:path'

import type { RelocationReason } from '@shared/ipc/userData'

import { application } from '../../../core/application'
import { loggerService } from '../../../core/logger'
import { canonicalUserData, usesInstalledData } from '../installation'
import { holdsProfile } from '../ownEntries'
import { assertModeFits, assertRelocationPaths, assertTargetTakesData } from './checks'
import { canonicalPath } from './places'
import { RelocationValidationError } from './RelocationValidationError'
import { persistOrUndo, type RelocationRequest } from './storedRequest'

const logger = loggerService.withContext('UserDataRelocation')

/** Where the data would be: in the folder itself, or in one of their own beside a person's files. */
export async function inspectUserDataRelocationTarget(
  chosen: string,
): Promise<
  { valid: true; target: string; targetEmpty: boolean } | { valid: false; reason: RelocationReason }
> {
  try {
    assertIsMovable()
    const source = application.getPath('app.userdata')
    const { isEmpty } = await assertRelocationPaths(source, chosen)
    const hasOtherFiles = !isEmpty && !holdsProfile(chosen)
    const target = hasOtherFiles ? nextFreeFolder(chosen) : chosen
    if (hasOtherFiles) await assertRelocationPaths(source, target)
    await assertTargetTakesData(target)
    return { valid: true, target, targetEmpty: isEmpty || hasOtherFiles }
  } catch (error) {
    if (error instanceof RelocationValidationError) return { valid: false, reason: error.reason }
    throw error
  }
}

function assertIsMovable(): void {
  if (usesInstalledData()) return
  const source = application.getPath('app.userdata')
  throw new RelocationValidationError('source_given', 'the folder was chosen when this run started:', source)
}

function nextFreeFolder(parent: string): string {
  let folder = path.join(parent, 'Vorelith')
  for (let count = 2; existsSync(folder); count += 1) folder = path.join(parent, `Vorelith ${count}`)
  return folder
}

/** The move takes place when the program starts again; until then nothing changes. */
export async function requestUserDataRelocation(target: string, copy: boolean): Promise<void> {
  assertIsMovable()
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
