import { type Dirent, type Stats } from 'node:fs'
import { lstat, opendir, realpath, stat } from 'node:fs/promises'
import path from 'node:path'

import { isNodeError, isPathInside } from '../core/fs'
import { loggerService } from '../core/logger'

const logger = loggerService.withContext('BackupManager')

interface DataFile {
  /** Relative to the root, with slashes. */
  name: string
  /** Absent for a folder. */
  size?: number
}

/**
 * Everything below a folder that a backup takes, folders before what they hold. It follows links, since a person's
 * files may lie behind one; what vanishes meanwhile is left out.
 */
export async function* listDataFiles(
  root: string,
  isExcluded: (name: string) => boolean,
  signal?: AbortSignal,
): AsyncGenerator<DataFile> {
  const realRoot = await realpath(root)
  /** Real paths of the folders around the present one. */
  const around = new Set<string>()

  const nameOf = (place: string) => path.relative(root, place).split(path.sep).join('/')

  async function* enter(folder: string): AsyncGenerator<DataFile> {
    const real = await realpath(folder)
    if (around.has(real)) {
      logger.warn('[BackupManager] Skipping circular symlink directory', { path: folder, realPath: real })
      return
    }
    around.add(real)
    if (folder !== root) yield { name: `${nameOf(folder)}/` }
    try {
      // A few at a time: tens of thousands at once would hold up every window.
      for await (const entry of await opendir(folder, { bufferSize: 256 })) {
        signal?.throwIfAborted()
        const place = path.join(folder, entry.name)
        const name = nameOf(place)
        if (isExcluded(name)) continue
        const stats = entry.isSymbolicLink() ? await behindLink(place) : await factsOf(entry, place)
        if (stats?.isFile()) yield { name, size: stats.size }
        if (!stats?.isDirectory()) continue
        yield* entry.isSymbolicLink() ? leniently(place) : ifThere(place)
      }
    } finally {
      around.delete(real)
    }
  }

  async function* ifThere(folder: string): AsyncGenerator<DataFile> {
    try {
      yield* enter(folder)
    } catch (error) {
      if (!isNodeError(error, 'ENOENT') || (error as NodeJS.ErrnoException).path !== folder) throw error
    }
  }

  /** What lies outside may be anything: a disk that is not there, a folder of somebody else. */
  async function* leniently(folder: string): AsyncGenerator<DataFile> {
    try {
      yield* enter(folder)
    } catch (error) {
      signal?.throwIfAborted()
      logger.warn('[BackupManager] Skipping symlink', { path: folder }, error)
    }
  }

  async function behindLink(place: string): Promise<Stats | undefined> {
    try {
      const [stats, target] = await Promise.all([stat(place), realpath(place)])
      const context = { path: place, rootRealPath: realRoot, targetRealPath: target }
      if (!stats.isFile() && !stats.isDirectory()) {
        logger.warn('[BackupManager] Skipping symlink to unsupported target', context)
      } else if (isPathInside(target, realRoot)) {
        logger.info('[BackupManager] Dereferencing symlink during backup copy', context)
      } else
        logger.warn('[BackupManager] Dereferencing symlink outside source root during backup copy', context)
      return stats
    } catch (error) {
      logger.warn('[BackupManager] Skipping symlink', { path: place }, error)
      return undefined
    }
  }

  yield* enter(root)
}

async function factsOf(
  entry: Dirent,
  place: string,
): Promise<Pick<Stats, 'isFile' | 'isDirectory' | 'size'> | undefined> {
  if (entry.isDirectory()) return { isFile: () => false, isDirectory: () => true, size: 0 }
  try {
    return await lstat(place)
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return undefined
    throw error
  }
}
