import type { Database, Statement } from 'better-sqlite3'
import { setImmediate } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'

import { endThread } from '../../core/endThread'
import { loggerService } from '../../core/logger'
import { scriptFile } from '../../core/scripts'
import type { Db } from './connection'

const logger = loggerService.withContext('DbUpkeep')

/** In pages: what was written to the log since it began, and how much of it the database has already. */
export interface LogState {
  log: number
  checkpointed: number
}

/**
 * SQLite tidies up in the middle of whatever write comes along, which then takes 50 ms and more instead of
 * one. So the database leaves that work to this (see connection.ts and fullText.ts), and it is done between the
 * writes: the full-text index is brought in step and its pieces are merged, both little by little; the log is
 * folded into the database by another thread.
 */
export class Upkeep {
  private readonly indexes: { bringInStep: () => boolean; merge: Statement }[]
  private readonly totalChanges: Statement<[], number>
  private readonly readLog: Statement<[], LogState>
  private logWorker: Worker | undefined
  private nextLook: NodeJS.Timeout | undefined
  private hasEnded = false
  private isTidying = false

  constructor(private readonly db: Db) {
    this.totalChanges = db.$client.prepare<[], number>('SELECT total_changes()').pluck()
    this.readLog = db.$client.prepare('PRAGMA wal_checkpoint(NOOP)')
    this.indexes = ['message_fts', 'agent_session_message_fts'].map((index) => ({
      bringInStep: bringInStep(db.$client, index),
      merge: db.$client.prepare(`INSERT INTO ${index}(${index}, rank) VALUES ('merge', ${PAGES_A_STEP})`),
    }))
  }

  /** Now and then. */
  run = async (): Promise<void> => {
    this.noteWrite()
    // After a large deletion this takes longer than the time to the next call, and two at once are no small steps.
    if (this.isTidying || this.hasEnded) return
    this.isTidying = true
    try {
      for (const { bringInStep, merge } of this.indexes) {
        while (this.mayWrite && bringInStep()) await setImmediate()
        while (this.mayWrite && this.changesAnything(merge)) await setImmediate()
      }
    } finally {
      this.isTidying = false
    }
  }

  /** A long log would hold up the write that finds it too long, so it is looked at soon. */
  noteWrite(): void {
    if (this.hasEnded) return // Other services write while they stop.
    this.nextLook ??= setTimeout(() => {
      this.nextLook = undefined
      this.lookAtLog()
    }, LOOK_MS).unref()
  }

  async end(): Promise<void> {
    this.hasEnded = true
    clearTimeout(this.nextLook)
    if (this.logWorker) await endThread(this.logWorker)
  }

  private lookAtLog(): void {
    if (!this.db.$client.open) return
    try {
      const { log, checkpointed } = this.readLog.get()!
      if (log - checkpointed >= FOLD_AT_PAGES) this.foldLog()
    } catch (error) {
      // What was written is safe in the log; the next write brings the next look.
      logger.warn('The log of the database could not be looked at', error)
    }
  }

  private get mayWrite(): boolean {
    return this.db.$client.open && !this.hasEnded
  }

  /** The order itself counts as one change. */
  private changesAnything(step: Statement): boolean {
    const before = this.totalChanges.get()!
    step.run()
    return this.totalChanges.get()! - before > 1
  }

  private foldLog(): void {
    if (this.logWorker) return
    const workerData = { file: this.db.$client.name, foldAt: FOLD_AT_PAGES }
    this.logWorker = new Worker(LOG_WORKER, { workerData })
      .on('error', (error) => logger.warn('The log of the database was not folded in', error))
      .on('exit', () => (this.logWorker = undefined))
    this.logWorker.unref()
  }
}

/** A function that does a part of it and says whether more is left. */
function bringInStep(client: Database, index: string): () => boolean {
  const next = client.prepare<[], number>(`SELECT MIN(fts_rowid) FROM ${index}_waiting`).pluck()
  const steps = [
    `INSERT INTO ${index}(${index}, rowid, searchable_text)
      SELECT 'delete', fts_rowid, indexed_text FROM ${index}_waiting WHERE fts_rowid = ? AND indexed_text IS NOT NULL`,
    `INSERT INTO ${index}(rowid, searchable_text) SELECT * FROM ${index}_source WHERE fts_rowid = ?`,
    `DELETE FROM ${index}_waiting WHERE fts_rowid = ?`,
  ].map((source) => client.prepare(source))
  return client.transaction(() => {
    const end = performance.now() + STEP_MS
    let rowid = next.get()
    for (; rowid && performance.now() < end; rowid = next.get()) for (const step of steps) step.run(rowid)
    return Boolean(rowid)
  })
}

/** Both keep a step well below a frame. */
const STEP_MS = 4
const PAGES_A_STEP = 16
/** 4 MB. */
const FOLD_AT_PAGES = 1000
const LOOK_MS = 100
const LOG_WORKER = scriptFile('data/db/logWorker')
