import type Database from 'better-sqlite3'
import { closeSync, fsyncSync, openSync, readFileSync, renameSync, rmSync, writeSync } from 'node:fs'
import path from 'node:path'

import { z } from 'zod'

import { application } from '../../core/application'
import { untilFreeSync } from '../../core/atomicFiles/heldFiles'
import { isNodeError } from '../../core/fs'
import { isWin } from '../../core/platform'

/**
 * The one file that says how far a restore has come. It is rewritten after every step, so that a start that was killed
 * anywhere is finished or undone by the next.
 */

export const PROMOTION_STEP_ORDER = [
  'gate-passed',
  'additive-moved',
  'sidecars-removed',
  'live-aside',
  'work-promoted',
  'entries-applied',
  'integrity-ok',
] as const
export type PromotionStep = (typeof PROMOTION_STEP_ORDER)[number]
/** From here on the restored database is the live one. */
export const COMMIT_STEP = 'work-promoted' satisfies PromotionStep

const chainSchema = z.array(z.object({ folderMillis: z.number(), hash: z.string() }))
export type MigrationChain = z.infer<typeof chainSchema>

/** All paths are relative to the user data. */
const fileResourceSchema = z.object({
  /** Those that end with "add" take a free place. */
  kind: z.enum(['blob-add', 'dir-add', 'note-add', 'note-overwrite', 'overwrite']),
  stagingPath: z.string(),
  livePath: z.string(),
  /** Where the live entry waits while the restore can still fail. */
  asidePath: z.string().optional(),
})
export type FileResource = z.infer<typeof fileResourceSchema>

const RestoreJournalSchema = z.object({
  /** Names the folder of the restore. */
  restoreId: z.string().regex(/^[\w-]+$/),
  state: z.enum(['staged', 'promoting', 'completed', 'failed', 'expired']),
  step: z.enum(PROMOTION_STEP_ORDER).optional(),
  /** The way back was begun, and there is no other any more. */
  isUndoing: z.boolean().optional(),
  reason: z.string().optional(),
  /** The backup would have begun something by itself (see strangeBackup.ts). */
  switchedOff: z.boolean().optional(),
  db: z.object({ fingerprint: z.string(), chain: chainSchema, aside: z.string() }),
  fileResources: z.array(fileResourceSchema),
})
export type RestoreJournal = z.infer<typeof RestoreJournalSchema>

export const journalFilePath = (): string => application.getPath('feature.backup.restore.file')

export function readRestoreJournal():
  | { kind: 'none' }
  | { kind: 'corrupt'; error: string }
  | { kind: 'ok'; journal: RestoreJournal } {
  try {
    const text = readFileSync(journalFilePath(), 'utf8')
    return { kind: 'ok', journal: RestoreJournalSchema.parse(JSON.parse(text)) }
  } catch (error) {
    return isNodeError(error, 'ENOENT')
      ? { kind: 'none' }
      : { kind: 'corrupt', error: (error as Error).message }
  }
}

/** When it fails, the file says what it said before. */
export function writeRestoreJournal(journal: RestoreJournal): void {
  const file = journalFilePath()
  const handle = openSync(`${file}.tmp`, 'w', 0o600)
  try {
    writeSync(handle, JSON.stringify(journal, null, 2))
    fsyncSync(handle)
  } finally {
    closeSync(handle)
  }
  untilFreeSync(() => renameSync(`${file}.tmp`, file))
  syncFolder(path.dirname(file))
}

export function removeRestoreJournal(): void {
  const file = journalFilePath()
  for (const place of [file, `${file}.tmp`]) untilFreeSync(() => rmSync(place, { force: true }))
  syncFolder(path.dirname(file))
}

/** Windows can't. */
export function syncFolder(folder: string): void {
  if (isWin) return
  const handle = openSync(folder, 'r')
  try {
    fsyncSync(handle)
  } finally {
    closeSync(handle)
  }
}

/** Which migrations a database has, oldest first. */
export function readAppliedChain(database: Database.Database): MigrationChain {
  const table = database.prepare("SELECT 1 FROM sqlite_master WHERE name = '__drizzle_migrations'").get()
  if (!table) {
    throw new Error(
      'readAppliedChain: no __drizzle_migrations table — an unmigrated database cannot be journaled',
    )
  }
  const rows = database
    .prepare<[], { hash: string; created_at: unknown }>(
      'SELECT hash, created_at FROM __drizzle_migrations ORDER BY CAST(created_at AS INTEGER)',
    )
    .all()
  return rows.map(({ hash, created_at }) => ({ folderMillis: Number(created_at), hash }))
}
