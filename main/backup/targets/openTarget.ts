import { constants } from 'node:fs'
import { access } from 'node:fs/promises'
import path from 'node:path'

import { backupErrorCodes, type BackupTarget } from '@shared/ipc/backup'
import { IpcError } from '@shared/ipc/IpcError'

import { application } from '../../core/application'
import { expandHome, isNodeError, isPathInside } from '../../core/fs'
import type { BackupStore } from './BackupStore'
import { folderStore } from './folderStore'
import { s3Store } from './s3Store'
import { NUTSTORE_HOST, WebdavClient, type WebdavEntry, webdavStore } from './webdavStore'

interface OpenedTarget {
  store: BackupStore
  /** The database alone. */
  isSlim: boolean
  maxBackups: number
}

/** As the settings describe it at this moment. */
export function openTarget(target: BackupTarget): OpenedTarget {
  const preferences = application.get('PreferenceService')
  const common = preferences.getMultiple({
    maxBackups: `data.backup.${target}.max_backups`,
    isSlim: `data.backup.${target}.skip_backup_file`,
  })
  return { ...common, store: open[target](preferences) }
}

type Preferences = ReturnType<typeof application.get<'PreferenceService'>>

const open: Record<BackupTarget, (preferences: Preferences) => BackupStore> = {
  webdav: (preferences) =>
    webdavStore(
      preferences.getMultiple({
        host: 'data.backup.webdav.host',
        user: 'data.backup.webdav.user',
        pass: 'data.backup.webdav.pass',
        path: 'data.backup.webdav.path',
      }),
    ),
  s3: (preferences) =>
    s3Store(
      preferences.getMultiple({
        endpoint: 'data.backup.s3.endpoint',
        region: 'data.backup.s3.region',
        bucket: 'data.backup.s3.bucket',
        accessKeyId: 'data.backup.s3.access_key_id',
        secretAccessKey: 'data.backup.s3.secret_access_key',
        root: 'data.backup.s3.root',
      }),
    ),
  local: (preferences) => folderStore(localBackupFolder(preferences.get('data.backup.local.dir'))),
  nutstore(preferences) {
    const credentials = readNutstoreCredentials(preferences)
    return webdavStore({
      host: NUTSTORE_HOST,
      path: preferences.get('data.backup.nutstore.path'),
      ...credentials,
    })
  },
}

/** A backup beside the data goes with them, and would be part of the next one. */
function localBackupFolder(setting: string): string {
  if (!setting) throw new Error('No folder for backups is chosen')
  const folder = path.resolve(expandHome(setting))
  const own = [application.getPath('app.userdata'), application.getPath('app.install')]
  if (own.some((place) => isPathInside(folder, place))) {
    throw new IpcError(
      backupErrorCodes.OWN_FOLDER,
      'Local automatic backup directory cannot be inside application data or installation directory.',
    )
  }
  return folder
}

/** Backups that nobody watches make no folder: it would take the place of a disk that is not there. */
export async function assertLocalFolderIsThere(): Promise<void> {
  const folder = localBackupFolder(application.get('PreferenceService').get('data.backup.local.dir'))
  try {
    await access(folder, constants.W_OK)
  } catch (error) {
    throw new IpcError(
      isNodeError(error, 'ENOENT') ? backupErrorCodes.NO_FOLDER : backupErrorCodes.NOT_WRITABLE,
      'Local automatic backup directory does not exist or is not writable.',
    )
  }
}

export const listNutstoreFolder = (folder: string): Promise<WebdavEntry[]> => openNutstore().list(folder)

/** With those that it lies in. */
export async function createNutstoreFolder(folder: string): Promise<void> {
  const nutstore = openNutstore()
  await nutstore.makeFolder(folder)
  // Only this tells whether it is there now.
  await nutstore.list(folder)
}

function openNutstore(): WebdavClient {
  const credentials = readNutstoreCredentials(application.get('PreferenceService'))
  return new WebdavClient({ host: NUTSTORE_HOST, path: '/', ...credentials })
}

/** The setting holds "user:password" in Base64, as it travels to the service. */
function readNutstoreCredentials(preferences: Preferences): { user: string; pass: string } {
  const text = Buffer.from(preferences.get('data.backup.nutstore.token'), 'base64').toString()
  const colon = text.indexOf(':')
  if (colon < 1) throw new Error('Nutstore credentials are unavailable')
  return { user: text.slice(0, colon), pass: text.slice(colon + 1) }
}
