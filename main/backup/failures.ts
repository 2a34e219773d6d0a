import { type BackupErrorCode, backupErrorCodes } from '@shared/ipc/backup'
import { IpcError } from '@shared/ipc/IpcError'

import { runInThread, type ThreadOptions } from '../files/archive/archiveThread'
import type { ArchiveOrder } from '../files/archive/archiveWorker'
import { UNFINISHED_ENDING } from './archiveNames'

/** What the system and the database say of a disk. */
const DISK_FAILURES: Record<string, BackupErrorCode> = {
  ENOSPC: backupErrorCodes.DISK_FULL,
  EDQUOT: backupErrorCodes.DISK_FULL,
  SQLITE_FULL: backupErrorCodes.DISK_FULL,
  EROFS: backupErrorCodes.NOT_WRITABLE,
}

/** The same failure, with a code where it lies with the disk or the folder. */
export function explainDiskFailure(error: unknown): unknown {
  if (!(error instanceof Error) || error instanceof IpcError) return error
  const { code = '', path = '' } = error as NodeJS.ErrnoException
  const isRefusedArchive = ['EACCES', 'EPERM'].includes(code) && path.includes(UNFINISHED_ENDING)
  const known = isRefusedArchive ? backupErrorCodes.NOT_WRITABLE : DISK_FAILURES[code]
  return known ? new IpcError(known, error.message) : error
}

const DAMAGED_DATABASE = /^SQLITE_(?:CORRUPT|NOTADB)/

/** Reads what a backup holds. Whatever is wrong with the archive itself has no code of the system. */
export async function readInThread(order: ArchiveOrder, options: ThreadOptions): Promise<void> {
  try {
    await runInThread(order, options)
  } catch (error) {
    options.signal?.throwIfAborted()
    const { code, message } = error as NodeJS.ErrnoException
    if (code && !DAMAGED_DATABASE.test(code)) throw error
    throw new IpcError(backupErrorCodes.INCOMPLETE, message)
  }
}

export const codeOf = (error: unknown): string | undefined =>
  error instanceof IpcError ? error.code : undefined
