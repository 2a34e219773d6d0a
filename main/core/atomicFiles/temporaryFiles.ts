import { randomBytes } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'

import { isNodeError } from '../fs'
import { isProcessRunning } from '../isProcessRunning'
import { loggerService } from '../logger'

const logger = loggerService.withContext('AtomicFile')

const NAME = /^\.zs-(\d+)-[0-9a-f]{12}\.tmp$/
const visited = new Set<string>()

/**
 * Path of a new temporary file beside the target, so that one rename moves it there. The name is short, because that of
 * the target may have the maximum length. The first call for a folder also removes what an earlier run left there.
 */
export function temporaryPathFor(target: string): string {
  const folder = path.dirname(target)
  if (!visited.has(folder)) {
    visited.add(folder)
    removeStrayTemporaries(folder).catch((error) =>
      logger.debug('Cannot look for left-over temporary files', { folder }, error),
    )
  }
  return path.join(folder, `.zs-${process.pid}-${randomBytes(6).toString('hex')}.tmp`)
}

/**
 * Removes the temporary files in a folder whose program was killed while writing, and returns their names. Those of a
 * running process are still being written.
 */
export async function removeStrayTemporaries(folder: string): Promise<string[]> {
  const names = await fs.readdir(folder)
  const strays = names.filter((name) => {
    const writer = Number(NAME.exec(name)?.[1])
    return writer && !isProcessRunning(writer)
  })
  await Promise.all(strays.map((name) => bestEffortUnlinkTmp(path.join(folder, name), folder)))
  return strays
}

/** Removes a temporary file. Never fails, because the error that its caller reports matters more. */
export async function bestEffortUnlinkTmp(tmp: string, target: string): Promise<void> {
  try {
    await fs.unlink(tmp)
  } catch (err) {
    if (isNodeError(err, 'ENOENT')) return
    const { code } = err as NodeJS.ErrnoException
    logger.warn('atomicWriteFile: tmp cleanup failed; tmp file may remain on disk', {
      tmp,
      target,
      code,
      err,
    })
  }
}
