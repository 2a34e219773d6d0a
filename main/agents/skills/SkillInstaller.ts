import { untilFree } from '../../core/atomicFiles/heldFiles'
import fs from 'node:fs/promises'
import path from 'node:path'

import { loggerService } from '../../core/logger'
import { isMissing } from '../../files/pathGuards'
import { computeDirectoryHash, copyDirectoryRecursive, deleteDirectoryRecursive } from './skillFolders'

const logger = loggerService.withContext('SkillInstaller')

/**
 * Publishes skills in the library whole or not at all. Beside the folder of a skill may lie, after a crash:
 *
 *     .NAME.new       a copy that was not complete: it is removed
 *     .NAME.bak       what was there before, while the new copy took its place: it comes back
 *     .NAME.cleanup   what was there before, and is no longer wanted: it is removed
 *
 * Whoever calls sees to it that nobody else changes the library meanwhile.
 */
export class SkillInstaller {
  async install(source: string, destination: string): Promise<void> {
    if (path.resolve(source) === path.resolve(destination)) return
    const hash = await computeDirectoryHash(source)
    const [staged, backup, cleanup] = markersOf(destination)
    await this.recoverInterruptedInstall(destination)
    await this.remove(cleanup)
    try {
      await this.remove(staged)
      await copyDirectoryRecursive(source, staged, { allowedBasePath: path.dirname(destination) })
      if ((await computeDirectoryHash(staged)) !== hash) {
        throw new Error(`Installed skill content did not match the source: ${destination}`)
      }
      const hadOne = await move(destination, backup)
      await rename(staged, destination)
      if (hadOne) await rename(backup, cleanup)
    } catch (error) {
      await this.remove(staged).catch(logFailure('partial skill folder'))
      await this.recoverInterruptedInstall(destination).catch(logFailure('skill folder backup'))
      throw error
    }
    await this.remove(cleanup).catch(logFailure('committed skill backup'))
  }

  async uninstall(folder: string): Promise<void> {
    const wasThere = await this.remove(folder)
    logger.info(wasThere ? 'Skill folder deleted' : 'Skill folder already deleted', { folder })
  }

  async recoverInterruptedInstall(destination: string): Promise<void> {
    const [, backup] = markersOf(destination)
    try {
      if (!(await fs.lstat(backup)).isDirectory()) {
        logger.warn('Ignoring non-directory skill backup marker', { backup })
        return
      }
    } catch (error) {
      if (isMissing(error)) return
      throw error
    }
    await this.remove(destination)
    await rename(backup, destination)
    logger.info('Recovered interrupted skill install', { destination })
  }

  async recoverInterruptedInstalls(library: string): Promise<void> {
    for (const entry of await fs.readdir(library, { withFileTypes: true })) {
      const [, name, kind] = /^\.(.+)\.(new|bak|cleanup)$/s.exec(entry.name) ?? []
      if (!name || !entry.isDirectory()) continue
      if (kind === 'bak') await this.recoverInterruptedInstall(path.join(library, name))
      else await this.remove(path.join(library, entry.name)).catch(logFailure('committed skill backup'))
    }
  }

  private remove = (folder: string) =>
    deleteDirectoryRecursive(folder, { allowedBasePath: path.dirname(folder) })
}

function markersOf(destination: string): [staged: string, backup: string, cleanup: string] {
  const marker = (kind: string) =>
    path.join(path.dirname(destination), `.${path.basename(destination)}.${kind}`)
  return [marker('new'), marker('bak'), marker('cleanup')]
}

const rename = (from: string, to: string): Promise<void> => untilFree(() => fs.rename(from, to))

/** False when there was nothing to move. */
async function move(from: string, to: string): Promise<boolean> {
  try {
    await rename(from, to)
    return true
  } catch (error) {
    if (isMissing(error)) return false
    throw error
  }
}

const logFailure = (what: string) => (error: unknown) => logger.error(`Failed to remove ${what}`, { error })
