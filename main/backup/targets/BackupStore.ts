import type { BackupFileRecord } from '@shared/ipc/backup'

import { ARCHIVE_ENDING } from '../archiveNames'

/** A place for archives. Names are plain file names. */
export interface BackupStore {
  /** Keeps the archive under the name, whole or not at all, and makes sure of it. Answers where it is now. */
  add(archive: string, fileName: string, signal?: AbortSignal): Promise<string>
  list(signal?: AbortSignal): Promise<BackupFileRecord[]>
  remove(fileName: string, signal?: AbortSignal): Promise<void>
  fetch(fileName: string, target: string, signal?: AbortSignal): Promise<void>
  /** Where a new archive is best written; only for places on this computer. */
  folder?: string
}

const timeOf = ({ modifiedTime }: BackupFileRecord): number => Date.parse(modifiedTime) || 0

/** The archives among them, the newest first. */
export const listArchives = (files: BackupFileRecord[]): BackupFileRecord[] =>
  files.filter(({ fileName }) => fileName.endsWith(ARCHIVE_ENDING)).toSorted((a, b) => timeOf(b) - timeOf(a))
