import path from 'node:path'

import { recoverFolders, replaceFolder } from '../../core/atomicFiles/replaceFolder'
import { loggerService } from '../../core/logger'
import { computeDirectoryHash, copyDirectoryRecursive, deleteDirectoryRecursive } from './skillFolders'

const logger = loggerService.withContext('SkillInstaller')

/** Publishes skills in the library. Whoever calls sees to it that nobody else changes the library meanwhile. */
export class SkillInstaller {
  async install(source: string, destination: string): Promise<void> {
    if (path.resolve(source) === path.resolve(destination)) return
    const hash = await computeDirectoryHash(source)
    await replaceFolder(destination, async (folder) => {
      await copyDirectoryRecursive(source, folder, { allowedBasePath: path.dirname(destination) })
      if ((await computeDirectoryHash(folder)) !== hash) {
        throw new Error(`Installed skill content did not match the source: ${destination}`)
      }
    })
  }

  async uninstall(folder: string): Promise<void> {
    const wasThere = await deleteDirectoryRecursive(folder, { allowedBasePath: path.dirname(folder) })
    logger.info(wasThere ? 'Skill folder deleted' : 'Skill folder already deleted', { folder })
  }

  recoverInterruptedInstalls = (library: string): Promise<void> => recoverFolders(library)
}
