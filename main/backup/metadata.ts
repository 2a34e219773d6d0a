import { readFile } from 'node:fs/promises'
import path from 'node:path'

import { backupErrorCodes } from '@shared/ipc/backup'
import { IpcError } from '@shared/ipc/IpcError'

import { PROGRAM_VERSION } from '../core/program'

/**
 * What every archive says of itself: a ZIP with "metadata.json" and the folder "Data". One constant for who writes
 * and who reads.
 */
const DIRECT_BACKUP_VERSION = 7
const METADATA_FILE = 'metadata.json'
const APP_NAMES = ['Vorelith', 'Zentri Studio']

export interface BackupMetadata {
  version: number
  timestamp: number
  appName: string
  appVersion: string
  platform: string
  arch: string
  resources: {
    /** The database travels beside the data folder: so did earlier archives. */
    database: boolean
    cache: boolean
    /** Both say whether the archive holds everything or the database alone. */
    indexedDB: boolean
    localStorage: boolean
    appClaude: boolean
    data: boolean
  }
}

export const createDirectBackupMetadata = (isSlim: boolean): BackupMetadata => ({
  version: DIRECT_BACKUP_VERSION,
  timestamp: Date.now(),
  appName: 'Vorelith',
  appVersion: PROGRAM_VERSION,
  platform: process.platform,
  arch: process.arch,
  resources: {
    database: false,
    cache: true,
    indexedDB: !isSlim,
    localStorage: !isSlim,
    appClaude: false,
    data: true,
  },
})

export const isSlim = ({ resources }: BackupMetadata): boolean => !resources.indexedDB
export const isLegacyLayout = ({ resources }: BackupMetadata): boolean => resources.database

/** `folder` holds an extracted archive. */
export async function readDirectBackupMetadata(folder: string): Promise<BackupMetadata> {
  const text = await readFile(path.join(folder, METADATA_FILE), 'utf8').catch(() => undefined)
  if (text === undefined) {
    throw new IpcError(
      backupErrorCodes.UNSUPPORTED_VERSION,
      `Unsupported v1 backup. Vorelith v2 can only restore backup version ${DIRECT_BACKUP_VERSION}.`,
    )
  }
  const metadata = JSON.parse(text) as BackupMetadata | null
  if (typeof metadata !== 'object' || !APP_NAMES.includes(String(metadata?.appName))) {
    throw new IpcError(
      backupErrorCodes.NOT_THIS_APP,
      'This backup file is not from Vorelith and cannot be restored',
    )
  }
  const { version, resources } = metadata!
  if (version !== DIRECT_BACKUP_VERSION) {
    throw new IpcError(
      backupErrorCodes.UNSUPPORTED_VERSION,
      `Unsupported backup version ${String(version)}. Vorelith v2 can only restore backup version ${DIRECT_BACKUP_VERSION}.`,
    )
  }
  if (!isComplete(resources)) {
    throw new IpcError(backupErrorCodes.INCOMPLETE, `Backup version ${version} metadata is incomplete`)
  }
  return metadata!
}

function isComplete(resources: Partial<BackupMetadata['resources']> | undefined): boolean {
  const { database, cache, indexedDB, localStorage, appClaude, data } = resources ?? {}
  if (cache !== true || typeof data !== 'boolean') return false
  if (typeof indexedDB !== 'boolean' || indexedDB !== localStorage) return false
  const isEarlierLayout = database === true && appClaude === true && indexedDB
  return isEarlierLayout || (database === false && appClaude === false && data)
}
