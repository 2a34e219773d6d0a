import { type FailureKind, kindOf } from '@shared/errors/failureKinds'
import { type BackupErrorCode, backupErrorCodes } from '@shared/ipc/backup'
import { IpcError } from '@shared/ipc/IpcError'

import { isDamage } from '../data/db/damagedDatabase'
import { runInThread, type ThreadOptions } from '../files/archive/archiveThread'
import type { ArchiveOrder } from '../files/archive/archiveWorker'
import { UNFINISHED_ENDING } from './archiveNames'

const DISK_FAILURES: Partial<Record<FailureKind, BackupErrorCode>> = {
  disk_full: backupErrorCodes.DISK_FULL,
  disk_read_only: backupErrorCodes.NOT_WRITABLE,
}

/** The same failure, with a code where it lies with the disk or the folder. */
export function explainDiskFailure(error: unknown): unknown {
  if (!(error instanceof Error) || error instanceof IpcError) return error
  const kind = kindOf(error) ?? 'other'
  const { path = '' } = error as NodeJS.ErrnoException
  const isRefusedArchive = kind === 'file_refused' && path.includes(UNFINISHED_ENDING)
  const known = isRefusedArchive ? backupErrorCodes.NOT_WRITABLE : DISK_FAILURES[kind]
  return known ? new IpcError(known, error.message) : error
}

/** Reads what a backup holds. Whatever is wrong with the archive itself has no code of the system. */
export async function readInThread(order: ArchiveOrder, options: ThreadOptions): Promise<void> {
  try {
    await runInThread(order, options)
  } catch (error) {
    options.signal?.throwIfAborted()
    const { code, message } = error as NodeJS.ErrnoException
    if (code && !isDamage(error)) throw error
    throw new IpcError(backupErrorCodes.INCOMPLETE, message)
  }
}

export const codeOf = (error: unknown): string | undefined =>
  error instanceof IpcError ? error.code : undefined
