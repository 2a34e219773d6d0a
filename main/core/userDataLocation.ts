import { accessSync, constants, existsSync, statSync } from 'node:fs'
import { lstat, realpath } from 'node:fs/promises'
import path from 'node:path'

import { app } from '@runtime'

import { application } from './application'
import { bootConfigService } from './bootConfig'
import { isNodeError, isPathInside, normalizeForComparison } from './fs'
import { loggerService } from './logger'
import { defaultUserData } from './paths'
import { isPackaged, isPortable } from './platform'

const logger = loggerService.withContext('UserData')

const DEV_SUFFIX = '-dev'

let missing: string | undefined

/** The folder with this installation's data when it can't be accessed; another one is used instead. */
export const getMissingUserData = (): string | undefined => missing

/**
 * Sets the folder of the user data for this run: the one given on the command line, a separate one for development, the
 * one to which this installation was moved, or the default. Call it before any path is requested.
 */
export function resolveUserDataLocation(given?: string): void {
  missing = undefined
  if (given) {
    app.setPath('userData', path.resolve(given))
    return
  }
  if (!isPackaged) {
    const devPath = defaultUserData() + DEV_SUFFIX
    app.setPath('userData', devPath)
    logger.info('userData set with dev suffix', { devPath })
    return
  }
  const exe = getNormalizedExecutablePath()
  const resolved = bootConfigService.get('app.user_data_path')[exe]
  if (resolved && isUsableDataDir(resolved)) {
    app.setPath('userData', resolved)
    logger.info('userData set from BootConfig', { exe, resolved })
    return
  }
  missing = resolved
  const portableFolder = isPortable && process.env.PORTABLE_EXECUTABLE_DIR
  if (portableFolder) {
    const portablePath = path.join(portableFolder, 'data')
    app.setPath('userData', portablePath)
    logger.info('userData set for portable build', { portablePath })
    return
  }
  app.setPath('userData', defaultUserData())
}

/**
 * The key of this installation in the boot configuration. Programs that come as one file keep theirs when a
 * newer file under another name takes their place in the folder. An installed program and the checkouts of the same
 * person share one, so that they have the same data wherever these are moved.
 */
export function getNormalizedExecutablePath(): string {
  const { APPIMAGE, PORTABLE_EXECUTABLE_DIR } = process.env
  if (process.platform === 'linux' && APPIMAGE) {
    return path.join(path.dirname(APPIMAGE), 'zentri-studio.appimage')
  }
  if (isPortable) return path.join(PORTABLE_EXECUTABLE_DIR ?? '', 'zentri-studio-portable.exe')
  const exe = app.getPath('exe')
  // Windows reports the path of the program as it was typed: "c:" in one terminal, "C:" in another.
  const isSame = (known: string) => normalizeForComparison(known) === normalizeForComparison(exe)
  const known = Object.keys(bootConfigService.get('app.user_data_path'))
  return known.find(isSame) ?? known.findLast((other) => sharesData(exe, other)) ?? exe
}

/**
 * Whether two programs share their data: the starter of an installed program and the Node.js of a checkout do, and a
 * starter that has been moved.
 */
function sharesData(exe: string, other: string): boolean {
  const names = [exe, other].map((program) => path.basename(program).toLowerCase().replace('.exe', ''))
  const both = names.toSorted().join()
  return both === 'node,vorelith' || (both === 'vorelith,vorelith' && !existsSync(other))
}

function isUsableDataDir(folder: string): boolean {
  try {
    accessSync(folder, constants.R_OK | constants.W_OK)
    return path.isAbsolute(folder) && statSync(folder).isDirectory()
  } catch (error) {
    // The folder may be on a disk that isn't connected: the entry stays, and is used again when the disk is back.
    logger.warn('The stored user-data folder cannot be used', { folder }, error)
    return false
  }
}

/**
 * Whether the user data were moved, but this run uses another folder. If the disk with the data is missing, that is the
 * old folder, with an outdated copy of them.
 */
export function isBesideMovedData(): boolean {
  const moved = Object.values(bootConfigService.get('app.user_data_path')).map(normalizeForComparison)
  return moved.length > 0 && !moved.includes(normalizeForComparison(app.getPath('userData')))
}

/** Whether removing or moving the target would take the user data in use with it. */
export async function pathContainsActiveUserData(targetPath: string): Promise<boolean> {
  const userData = application.getPath('app.userdata')
  if (isPathInside(userData, targetPath)) return true
  const [realTarget, realUserData] = await Promise.all([realpath(targetPath), realpath(userData)])
  return isPathInside(realUserData, realTarget)
}

/** Whether a link below the program's own folders leads elsewhere; true also for any path that doesn't lie below them. */
export async function pathHasSymlinkedOwnedSegment(targetPath: string): Promise<boolean> {
  const [root] = [application.getPath('app.userdata'), application.getPath('zentri.home')]
    .filter((folder) => isPathInside(targetPath, folder) && !isPathInside(folder, targetPath))
    .sort((a, b) => b.length - a.length)
  if (!root) return true
  let step = root
  for (const segment of path.relative(root, path.resolve(targetPath)).split(path.sep).filter(Boolean)) {
    step = path.join(step, segment)
    try {
      if ((await lstat(step)).isSymbolicLink()) return true
    } catch (error) {
      if (isNodeError(error, 'ENOENT')) return false
      throw error
    }
  }
  return false
}
