import fs from 'node:fs/promises'
import path from 'node:path'

import { isNodeError } from '../fs'
import { loggerService } from '../logger'
import { untilFree } from './heldFiles'

const logger = loggerService.withContext('ReplaceFolder')

/**
 * Replaces the folder `destination` atomically: `fill` creates the new content in a folder beside it. After a crash,
 * these may be left until `recoverFolders` has run:
 *
 *     .NAME.new       a folder that was not complete: it is removed
 *     .NAME.bak       what was there before, while the new one took its place: it comes back
 *     .NAME.cleanup   what was there before, and is no longer wanted: it is removed
 *
 * The caller ensures that nothing else changes the folder meanwhile.
 */
export async function replaceFolder(
  destination: string,
  fill: (folder: string) => Promise<void>,
): Promise<void> {
  const [staged, backup, cleanup] = markersOf(destination)
  await recoverFolder(destination)
  await remove(cleanup)
  try {
    await remove(staged)
    await fs.mkdir(staged, { recursive: true })
    await fill(staged)
    const hadOne = await move(destination, backup)
    await rename(staged, destination)
    if (hadOne) await rename(backup, cleanup)
  } catch (error) {
    await remove(staged).catch(logFailure(staged))
    await recoverFolder(destination).catch(logFailure(backup))
    throw error
  }
  await remove(cleanup).catch(logFailure(cleanup))
}

/** Recovers all folders in `parent` that were being replaced when the program ended. */
export async function recoverFolders(parent: string): Promise<void> {
  for (const entry of await fs.readdir(parent, { withFileTypes: true })) {
    const [, name, kind] = /^\.(.+)\.(new|bak|cleanup)$/s.exec(entry.name) ?? []
    if (!name || !entry.isDirectory()) continue
    const place = path.join(parent, entry.name)
    if (kind === 'bak') await recoverFolder(path.join(parent, name))
    else await remove(place).catch(logFailure(place))
  }
}

async function recoverFolder(destination: string): Promise<void> {
  const [, backup] = markersOf(destination)
  try {
    if (!(await fs.lstat(backup)).isDirectory()) {
      logger.warn('Ignoring what is no folder in the place of a backup', { backup })
      return
    }
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return
    throw error
  }
  await remove(destination)
  await rename(backup, destination)
  logger.info('The folder from before an interrupted change is back', { destination })
}

function markersOf(destination: string): [staged: string, backup: string, cleanup: string] {
  const marker = (kind: string) =>
    path.join(path.dirname(destination), `.${path.basename(destination)}.${kind}`)
  return [marker('new'), marker('bak'), marker('cleanup')]
}

const remove = (folder: string): Promise<void> =>
  fs.rm(folder, { recursive: true, force: true, maxRetries: 3 })

const rename = (from: string, to: string): Promise<void> => untilFree(() => fs.rename(from, to))

/** Moves a folder. Returns false when there is none. */
async function move(from: string, to: string): Promise<boolean> {
  try {
    await rename(from, to)
    return true
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return false
    throw error
  }
}

const logFailure = (folder: string) => (error: unknown) =>
  logger.error('Failed to put a folder right', { folder }, error)
