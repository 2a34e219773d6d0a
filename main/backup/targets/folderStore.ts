import { copyFile, mkdir, readdir, rename, rm, stat } from 'node:fs/promises'
import path from 'node:path'

import { backupErrorCodes } from '@shared/ipc/backup'
import { IpcError } from '@shared/ipc/IpcError'

import { fsyncDirectoryOf } from '../../core/atomicFiles/atomicWrite'
import { untilFree } from '../../core/atomicFiles/heldFiles'
import { isNodeError } from '../../core/fs'
import { ARCHIVE_ENDING, assertPlainName } from '../archiveNames'
import { type BackupStore, listArchives } from './BackupStore'

export function folderStore(folder: string): BackupStore {
  const placeOf = (fileName: string) => path.join(folder, assertPlainName(fileName))
  const existing = async (fileName: string) => {
    const place = placeOf(fileName)
    if (!(await statIfThere(place))) {
      throw new IpcError(backupErrorCodes.NOT_FOUND, `Backup file not found: ${place}`)
    }
    return place
  }
  return {
    folder,
    async add(archive, fileName) {
      const place = placeOf(fileName)
      await mkdir(folder, { recursive: true })
      await untilFree(() => rename(archive, place))
      await fsyncDirectoryOf(place)
      return place
    },
    async list(signal) {
      const files = []
      for (const fileName of await readdir(folder)) {
        signal?.throwIfAborted()
        if (!fileName.endsWith(ARCHIVE_ENDING)) continue
        const stats = await statIfThere(path.join(folder, fileName))
        if (stats?.isFile())
          files.push({ fileName, modifiedTime: stats.mtime.toISOString(), size: stats.size })
      }
      return listArchives(files)
    },
    remove: async (fileName) => rm(await existing(fileName)),
    fetch: async (fileName, target) => copyFile(await existing(fileName), target),
  }
}

async function statIfThere(place: string) {
  try {
    return await stat(place)
  } catch (error) {
    if (isNodeError(error, 'ENOENT')) return undefined
    throw error
  }
}
