import type { Statement } from 'better-sqlite3'
import { statSync } from 'node:fs'
import { createRequire } from 'node:module'
import { setImmediate } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'

import { loggerService } from '../../services/core/logger'
import type { Db } from './connection'

const logger = loggerService.withContext('DbUpkeep')

/**
 * SQLite tidies up in the middle of whatever write comes along, which then takes 50 ms and more instead of
 * one. So the database leaves both kinds of work to this (see connection.ts and fullText.ts), and it does them
 * between the writes: the pieces of the full-text index are merged in small steps, the log is folded into the
 * database by another thread.
 */
export class Upkeep {
  private readonly mergeSteps: Statement[]
  private readonly totalChanges: Statement<[], number>
  private readonly logFile: string
  private checkpoint: Worker | undefined

  constructor(private readonly db: Db) {
    this.logFile = `${db.$client.name}-wal`
    this.totalChanges = db.$client.prepare<[], number>('SELECT total_changes()').pluck()
    this.mergeSteps = ['message_fts', 'agent_session_message_fts'].map((index) =>
      db.$client.prepare(`INSERT INTO ${index}(${index}, rank) VALUES ('merge', ${PAGES_A_STEP})`),
    )
  }

  run = async (): Promise<void> => {
    this.foldLog()
    for (const step of this.mergeSteps) {
      while (this.db.$client.open && this.changesAnything(step)) await setImmediate()
    }
  }

  /** The order itself counts as one change. */
  private changesAnything(step: Statement): boolean {
    const before = this.totalChanges.get()!
    step.run()
    return this.totalChanges.get()! - before > 1
  }

  private foldLog(): void {
    const size = statSync(this.logFile, { throwIfNoEntry: false })?.size ?? 0
    if (this.checkpoint || size < FOLD_AT_BYTES) return
    const driver = createRequire(import.meta.url).resolve('better-sqlite3')
    this.checkpoint = new Worker(CHECKPOINT, {
      eval: true,
      workerData: { driver, file: this.db.$client.name },
    })
      .on('error', (error) => logger.warn('The log of the database was not folded in', error))
      .on('exit', () => (this.checkpoint = undefined))
  }
}

/** Keeps a step well below a frame. */
const PAGES_A_STEP = 16
const FOLD_AT_BYTES = 4 * 1024 * 1024

// As text, so that it needs no file of its own in the built program.
const CHECKPOINT = `
  const { workerData } = require('node:worker_threads')
  const database = new (require(workerData.driver))(workerData.file, { fileMustExist: true })
  database.pragma('wal_checkpoint(PASSIVE)')
  database.close()
`
