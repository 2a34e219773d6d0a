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
 * A name beside the target, so that one rename brings the file there; short, as the target's may fill its limit.
 * The first write into a folder also clears what an earlier run left there.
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
 * Removes what a program that was killed in the middle of a write has left in the folder, and answers the names.
 * The files of a process that still runs are being written.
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

/** Never fails: what its caller has to report matters more. */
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
