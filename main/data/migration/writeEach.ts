import Database from 'better-sqlite3'

import { loggerService } from '../../core/logger'
import type { Tx } from '../db/connection'
import type { MigrationContext, MigrationReason } from './types'

const logger = loggerService.withContext('Migration')

const BATCH_SIZE = 200

/** Thrown while a record is converted or written: it is left out, with this reason in the report. */
export class LeftOut extends Error {
  constructor(readonly reason: MigrationReason) {
    super(reason)
  }
}

interface Writing<T> {
  /** For the report. */
  nameOf: (record: T) => string
  write: (tx: Tx, record: T) => void
}

/** Writes each record by itself: one that can't be written is left out and reported, the others go in. */
export async function writeEach<T>(
  context: MigrationContext,
  records: readonly T[],
  { nameOf, write }: Writing<T>,
): Promise<void> {
  for (let from = 0; from < records.length; from += BATCH_SIZE) {
    const batch = records.slice(from, from + BATCH_SIZE)
    context.database.withWriteTx((tx) => {
      for (const record of batch) {
        tryToWrite(context, tx, { name: nameOf(record), write: (inner) => write(inner, record) })
      }
    })
    await context.progress((from + batch.length) / records.length)
  }
}

/**
 * The same for thousands of records, in much less time: all at once, and by themselves only when one of them can't be written.
 * `write` may run twice, so it changes nothing but the database.
 */
export function writeTogether<T>(
  context: MigrationContext,
  records: readonly T[],
  { nameOf, write, onLeftOut }: Writing<T> & { onLeftOut?: (record: T) => void },
): void {
  const { database } = context
  try {
    database.withWriteTx((tx) => records.forEach((record) => write(tx, record)))
  } catch {
    // Which of them it was, and why, shows now.
    database.withWriteTx((tx) => {
      for (const record of records) {
        const writeOne = (inner: Tx) => write(inner, record)
        if (!tryToWrite(context, tx, { name: nameOf(record), write: writeOne })) onLeftOut?.(record)
      }
    })
  }
}

/** False when it can't be written: then it is left out and reported. */
export function tryToWrite(
  context: MigrationContext,
  tx: Tx,
  { name, write }: { name: string; write: (tx: Tx) => void },
): boolean {
  try {
    tx.transaction(write)
    return true
  } catch (error) {
    if (isBeyondTheRecord(error)) throw error
    const reason = error instanceof LeftOut ? error.reason : 'refused'
    if (reason === 'refused') logger.warn('A record was left out', { name }, error)
    context.skip(reason, name)
    return false
  }
}

/** A full disk, for one. */
const isBeyondTheRecord = (error: unknown): boolean =>
  error instanceof Database.SqliteError && !/^SQLITE_(?:CONSTRAINT|MISMATCH|TOOBIG)/.test(error.code)
