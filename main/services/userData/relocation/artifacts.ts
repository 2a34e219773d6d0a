import { existsSync } from 'node:fs'
import { open, readdir, rmdir, unlink } from 'node:fs/promises'
import path from 'node:path'

import { fsyncDirectoryOf } from '../../../core/atomicFiles/atomicWrite'
import { isNodeError } from '../../../core/fs'
import { loggerService } from '../../../core/logger'
import { removeTree, renameStubborn } from '../stubbornFiles'
import { makePrivateFolder } from './privateFolder'
import { RelocationValidationError } from './RelocationValidationError'

/**
 * The folders of a copy on its way, beside the target. The copy grows in the work folder and then takes the target's
 * place, while the empty folder that stood there waits aside. A file whose name holds the task's id marks what the task
 * has made: nothing else is ever removed with its content.
 */

const logger = loggerService.withContext('UserDataRelocation')

const MARK = '.zentri-relocation-'

function relocationArtifactPaths(target: string, taskId: string): { work: string; aside: string } {
  const stem = path.join(path.dirname(target), `.${path.basename(target)}${MARK}${taskId}`)
  return { work: `${stem}-work`, aside: `${stem}-aside` }
}

const markIn = (folder: string, taskId: string): string => path.join(folder, MARK + taskId)
const isOwned = (folder: string, taskId: string): boolean => existsSync(markIn(folder, taskId))
export const isMark = (name: string): boolean => name.startsWith(MARK)

export function artifactsExist(target: string, taskId: string): boolean {
  return Object.values(relocationArtifactPaths(target, taskId)).some(existsSync)
}

export async function createWorkFolder(target: string, taskId: string): Promise<string> {
  const { work } = relocationArtifactPaths(target, taskId)
  await makePrivateFolder(work)
  await (await open(markIn(work, taskId), 'wx', 0o600)).close()
  return work
}

/** Cloud folders and virus scanners take their time with so many new files, and the whole copy is at stake. */
const PROMOTION_PATIENCE_MS = 60_000

/** The finished copy takes the target's place. */
export async function promote(target: string, taskId: string): Promise<void> {
  const { work, aside } = relocationArtifactPaths(target, taskId)
  if (existsSync(target)) {
    if ((await readdir(target)).length > 0) {
      throw new RelocationValidationError('target_not_empty', 'copy target must be empty:', target)
    }
    await renameStubborn(target, aside)
  }
  await renameStubborn(work, target, PROMOTION_PATIENCE_MS)
  await fsyncDirectoryOf(target)
}

/** Brings back what stood there before the copy began, whatever step it had reached. */
export async function undoCopy(target: string, taskId: string): Promise<void> {
  const { work, aside } = relocationArtifactPaths(target, taskId)
  if (existsSync(work)) await removeOwnedRelocationTree(work, taskId)
  if (isOwned(target, taskId)) await removeOwnedRelocationTree(target, taskId)
  if (!existsSync(aside)) return
  if ((await readdir(aside)).length > 0) throw new Error(`relocation aside is no longer empty: ${aside}`)
  if (existsSync(target)) {
    throw new RelocationValidationError(
      'target_work_conflict',
      'target contains unowned data during relocation recovery:',
      target,
    )
  }
  await renameStubborn(aside, target)
}

/** Undoes what an earlier run of the same task has left when it was interrupted. */
export async function recoverInterruptedCopy(target: string, taskId: string): Promise<void> {
  if (!artifactsExist(target, taskId) && !isOwned(target, taskId)) return
  const { work: workPath, aside: asidePath } = relocationArtifactPaths(target, taskId)
  logger.warn('Recovering interrupted userData relocation copy', { taskId, target, workPath, asidePath })
  await undoCopy(target, taskId)
}

/** The mark goes last: interrupted, the rest must still be known as ours. */
async function removeOwnedRelocationTree(folder: string, taskId: string): Promise<void> {
  const mark = markIn(folder, taskId)
  if (existsSync(mark)) {
    for (const name of await readdir(folder)) {
      if (name !== path.basename(mark)) await removeTree(path.join(folder, name))
    }
    await unlink(mark)
  }
  try {
    await rmdir(folder)
  } catch (error) {
    if (!isNodeError(error, 'ENOTEMPTY')) throw error
    throw new Error(`relocation artifact has no matching ownership marker: ${folder}`, { cause: error })
  }
}

/**
 * Removes the last traces of moves that brought the data here. The data are in use by now, so a failure is only noted;
 * the next start tries again.
 */
export async function clearTraces(userData: string): Promise<void> {
  try {
    for (const mark of (await readdir(userData)).filter(isMark)) {
      const { aside } = relocationArtifactPaths(userData, mark.slice(MARK.length))
      if (existsSync(aside)) await rmdir(aside)
      await unlink(path.join(userData, mark))
    }
  } catch (error) {
    logger.warn('Traces of the userData relocation stay', { userData }, error)
  }
}
