import '../../core/endWhenAsked.ts'

import Database from 'better-sqlite3'
import { setTimeout as delay } from 'node:timers/promises'
import { parentPort, workerData } from 'node:worker_threads'

import type { LogState } from './upkeep'

/**
 * Folds the log of the database into it, in a thread of its own: writing goes on meanwhile. It stays while the log
 * grows, so that each step is small, and ends when no more comes.
 */
const { file, foldAt } = workerData as { file: string; foldAt: number }
const LOOK_MS = 100
const QUIET_MS = 5000

const database = new Database(file, { fileMustExist: true })
parentPort!.unref() // It ends by itself.
const look = database.prepare<[], LogState>('PRAGMA wal_checkpoint(NOOP)')
const fold = database.prepare<[], LogState>('PRAGMA wal_checkpoint(PASSIVE)')

for (let foldedAt = Date.now(); Date.now() - foldedAt < QUIET_MS; await delay(LOOK_MS)) {
  const { log, checkpointed } = look.get()!
  if (log - checkpointed < foldAt) continue
  // Only a log that was folded in whole begins anew, and meanwhile more was written.
  for (let tries = 0; tries < 5 && isLeft(look.get()!); tries += 1) fold.get()
  foldedAt = Date.now()
}
database.close()

function isLeft({ log, checkpointed }: LogState): boolean {
  return log > checkpointed
}
