import { mkdir, readdir, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'

import {
  backupErrorCodes,
  type BackupFileRecord,
  type BackupProgressEvent,
  type BackupTarget,
  type RestoreSource,
} from '@shared/ipc/backup'
import { IpcError } from '@shared/ipc/IpcError'

import { application } from '../core/application'
import { isPathInside } from '../core/fs'
import { loggerService } from '../core/logger'
import {
  dropCarriedKeys,
  needsPassphrase,
  readBackupPassphrase,
  receiveSecretKeys,
} from '../data/db/carriedKeys'
import { canonicalPath } from '../services/userData/relocation/places'
import {
  ARCHIVE_ENDING,
  assertPlainName,
  createBackupFileName,
  isOwnArchive,
  isUnfinishedArchive,
  UNFINISHED_ENDING,
} from './archiveNames'
import { explainDiskFailure } from './failures'
import { makeArchive } from './makeArchive'
import { commitRestore, discardRestore, type StagedRestore, stageRestore } from './restore/stageRestore'
import { calmStrangeBackup } from './restore/strangeBackup'
import type { BackupStore } from './targets/BackupStore'
import { folderStore } from './targets/folderStore'
import { openTarget } from './targets/openTarget'
import { createWorkFolder } from './workFolders'

const logger = loggerService.withContext('BackupManager')

export class BackupOperationBusyError extends IpcError {
  constructor() {
    super(backupErrorCodes.BUSY, 'Another backup or restore is running')
  }
}

interface BackupOperationResult {
  /** Where the archive is. */
  result: string
  /** The backup is safe, but older ones could not be removed. */
  cleanupError: Error | null
}

interface StoreOptions {
  fileName?: string
  /** The database alone. */
  isSlim: boolean
  /** How many of this computer's archives stay; 0 keeps all. */
  maxBackups: number
  signal?: AbortSignal
}

type RestoreProgress = { needs: 'passphrase'; wasWrong: boolean } | { needs: 'restart' }

/** Makes, keeps, lists and restores backups: one thing at a time. */
class BackupManager {
  private isBusy = false
  private backup: { controller: AbortController; ended: Promise<unknown> } | undefined
  /** Complete beside the live data, and waits for its passphrase. */
  private waiting: StagedRestore | undefined

  // ---- backups ------------------------------------------------------------------------------------------------

  /** With what the settings say of the target. */
  backUpTo(
    target: BackupTarget,
    { fileName, signal }: Pick<StoreOptions, 'fileName' | 'signal'> = {},
  ): Promise<BackupOperationResult> {
    const { store, isSlim, maxBackups } = openTarget(target)
    return this.backUp(store, { fileName, isSlim, maxBackups, signal })
  }

  /** Old archives go only when the new one is safe. */
  backUp(store: BackupStore, options: StoreOptions): Promise<BackupOperationResult> {
    return this.runBackupWorkflow(async () => {
      const controller = new AbortController()
      const signal = AbortSignal.any([controller.signal, ...(options.signal ? [options.signal] : [])])
      const made = this.makeBackup(store, { ...options, signal })
      // Those that are made by themselves begin anew by themselves, too.
      if (!options.signal) void noteEnd(made)
      this.backup = { controller, ended: made.catch(() => {}) } // Who has asked for it hears why.
      return made.finally(() => (this.backup = undefined))
    })
  }

  /** For the end of the program: nothing of a half-made backup stays behind, however large it is. */
  async breakOff(): Promise<void> {
    this.backup?.controller.abort()
    await this.backup?.ended
  }

  private async makeBackup(
    store: BackupStore,
    { fileName, isSlim, maxBackups, signal }: StoreOptions,
  ): Promise<BackupOperationResult> {
    const name = withEnding(fileName ?? createBackupFileName())
    await using work = await createWorkFolder()
    if (store.folder) {
      await assertApartFromData(store.folder)
      await mkdir(store.folder, { recursive: true })
      await removeUnfinished(store.folder)
    }
    const archive = path.join(store.folder ?? work.folder, name + UNFINISHED_ENDING)
    const report = reporter('backup.progress')
    try {
      await makeArchive(archive, {
        isSlim,
        signal,
        onProgress: (stage, share) => report(stage, share * (store.folder ? 99 : 70)),
      })
      if (!store.folder) report('uploading', 70)
      const result = await store.add(archive, name, signal)
      const cleanupError = await cleanupOldBackups(store, name, maxBackups, signal)
      report('completed', 100)
      return { result, cleanupError }
    } finally {
      await rm(archive, { force: true })
    }
  }

  /**
   * When this computer has made its newest one there, as far as the server can tell. A time that is still to come was
   * written by a wrong clock; waiting for it would end automatic backups.
   */
  async findLastTime(target: BackupTarget): Promise<number | undefined> {
    const own = (await listBackups(target)).filter(({ fileName }) => isOwnArchive(fileName))
    return own.map(({ modifiedTime }) => Date.parse(modifiedTime)).find((time) => time <= Date.now())
  }

  // ---- restores -----------------------------------------------------------------------------------------------

  /** Answers when the next start will take the backup, or when only its passphrase is missing. */
  restore(source: RestoreSource): Promise<RestoreProgress> {
    return this.runBackupWorkflow(async () => {
      await this.discardWaiting()
      const report = reporter('backup.restore_progress')
      report('preparing', 0)
      await using work = await createWorkFolder()
      let archive = path.join(work.folder, `archive${ARCHIVE_ENDING}`)
      if ('path' in source) archive = source.path
      else {
        report('downloading', 5)
        await openTarget(source.target).store.fetch(assertPlainName(source.fileName), archive)
      }
      report('extracting', 15)
      // It grows when it is unpacked, so this is a little ahead.
      const { size } = await stat(archive)
      let done = 0
      const onBytes = (count: number) => report('extracting', 15 + 45 * Math.min(1, (done += count) / size))
      const staged = await stageRestore(archive, { onBytes }, source.isOwn)
      report('extracted', 60)
      this.waiting = staged
      if (!needsPassphrase(staged.workPath)) return this.finishRestore(staged)
      // The one that new backups get is the likeliest.
      const passphrase = readBackupPassphrase(application.get('DbService').getDb())
      if (passphrase && (await receiveSecretKeys(staged.workPath, passphrase)))
        return this.finishRestore(staged)
      return { needs: 'passphrase', wasWrong: false }
    })
  }

  /** Without a passphrase all but the keys is restored. */
  continueRestore(passphrase?: string): Promise<RestoreProgress> {
    return this.runBackupWorkflow(async () => {
      const staged = this.waiting
      if (!staged) throw new Error('No restore is waiting')
      if (passphrase && !(await receiveSecretKeys(staged.workPath, passphrase))) {
        return { needs: 'passphrase', wasWrong: true }
      }
      return this.finishRestore(staged)
    })
  }

  cancelRestore = (): Promise<void> => this.runBackupWorkflow(() => this.discardWaiting())

  private async finishRestore(staged: StagedRestore): Promise<RestoreProgress> {
    try {
      const switchedOff = staged.isStrange && calmStrangeBackup(staged.workPath)
      dropCarriedKeys(staged.workPath)
      await commitRestore(staged, switchedOff)
    } catch (error) {
      await this.discardWaiting()
      throw error
    }
    reporter('backup.restore_progress')('completed', 100)
    return { needs: 'restart' }
  }

  private async discardWaiting(): Promise<void> {
    const staged = this.waiting
    this.waiting = undefined
    if (staged) await discardRestore(staged)
  }

  // ---- one at a time ------------------------------------------------------------------------------------------

  async runBackupWorkflow<Result>(operation: () => Promise<Result>): Promise<Result> {
    if (this.isBusy) throw new BackupOperationBusyError()
    this.isBusy = true
    try {
      return await operation()
    } catch (error) {
      throw explainDiskFailure(error)
    } finally {
      this.isBusy = false
    }
  }
}

export const backupManager = new BackupManager()

export const backUpIntoFolder = (folder: string, fileName: string, isSlim: boolean) =>
  backupManager.backUp(folderStore(folder), { fileName, isSlim, maxBackups: 0 })

/** Beside the data a backup would go with them, and be part of the next one. */
async function assertApartFromData(folder: string): Promise<void> {
  const own = [application.getPath('app.userdata'), application.getPath('app.install')]
  const [place, ...taken] = await Promise.all([folder, ...own].map(canonicalPath))
  if (taken.some((root) => isPathInside(place!, root))) {
    throw new IpcError(
      backupErrorCodes.OWN_FOLDER,
      'A backup cannot be kept inside application data or installation directory',
    )
  }
}

/** When the program ends before the backup does, the next start tells so. */
async function noteEnd(backup: Promise<unknown>): Promise<void> {
  const cache = application.get('CacheService')
  cache.setPersist('backup.is_awaited', true)
  const isBrokenOff = await backup.then(
    () => false,
    () => application.isQuitting,
  )
  cache.setPersist('backup.is_awaited', isBrokenOff)
}

const DAY_MS = 24 * 60 * 60_000

/** What a program that was killed in the middle of a backup has left. Younger ones may be another profile's. */
async function removeUnfinished(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    if (!isUnfinishedArchive(name)) continue
    const place = path.join(folder, name)
    if (Date.now() - (await stat(place)).mtimeMs > DAY_MS) await rm(place, { force: true })
  }
}

const withEnding = (fileName: string): string =>
  assertPlainName(fileName.endsWith(ARCHIVE_ENDING) ? fileName : fileName + ARCHIVE_ENDING)

// ---- old backups ------------------------------------------------------------------------------------------------

const DELETE_ATTEMPTS = 3

/** Only those that this computer has made under names of its own. Answers what it failed on. */
export async function cleanupOldBackups(
  store: BackupStore,
  newest: string,
  maxBackups: number,
  signal?: AbortSignal,
): Promise<Error | null> {
  if (!(maxBackups > 0)) return null
  try {
    const names = (await store.list(signal)).map(({ fileName }) => fileName).filter(isOwnArchive)
    // By the time in their names: servers may tell another one, or none. One that is still to come was written by a wrong
    // clock that has been set right since, so those are the oldest.
    const now = createBackupFileName()
    const isToCome = (name: string) => Number(name > now)
    const older = names
      .filter((name) => name !== newest)
      .toSorted((a, b) => isToCome(a) - isToCome(b) || (a < b ? 1 : -1))
    const kept = isOwnArchive(newest) ? maxBackups - 1 : maxBackups
    for (const name of older.slice(kept)) await deleteWithRetry(store, name, signal)
    return null
  } catch (error) {
    logger.error('Failed to clean up old backups', error)
    return error as Error
  }
}

async function deleteWithRetry(store: BackupStore, fileName: string, signal?: AbortSignal): Promise<void> {
  const attempts = store.folder ? 1 : DELETE_ATTEMPTS
  for (let attempt = 1; ; attempt += 1) {
    signal?.throwIfAborted()
    try {
      return await store.remove(fileName, signal)
    } catch (error) {
      if (signal?.aborted || attempt === attempts) throw error
      await delay(attempt * 1000, undefined, { signal })
    }
  }
}

// ---- telling how far it is --------------------------------------------------------------------------------------

function reporter(event: 'backup.progress' | 'backup.restore_progress') {
  let last = ''
  return (stage: string, share: number): void => {
    const progress: BackupProgressEvent = { stage, progress: Math.floor(share), total: 100 }
    const news = `${stage} ${progress.progress}`
    if (news === last) return
    last = news
    application.getReady('IpcApiService')?.broadcast(event, progress)
  }
}

export const listBackups = (target: BackupTarget): Promise<BackupFileRecord[]> =>
  openTarget(target).store.list()
export const deleteBackup = (target: BackupTarget, fileName: string): Promise<void> =>
  openTarget(target).store.remove(assertPlainName(fileName))
