import {
  ACTIVE_JOB_STATUSES,
  JOB_ERROR_CODES,
  type JobError,
  JobErrorSchema,
  type JobSnapshot,
  type JobStatus,
  TERMINAL_JOB_STATUSES,
  type TerminalJobStatus,
} from '@shared/data/job'
import { and, desc, eq, inArray, lt, lte, or, type SQL, sql } from 'drizzle-orm'
import { v7 } from 'uuid'

import { loggerService } from '../../core/logger'
import { applicationDatabase, type DataSource, prepareOnce } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { timesOf, timestampToISO } from '../db/rows'
import { jobFileRefTable, jobTable } from '../db/schema'
import { registerDataService } from '../registry'

const logger = loggerService.withContext('DataApi:JobService')

export interface JobFilter {
  /** An empty list counts as none, here and for `type`. */
  status?: readonly JobStatus[]
  queue?: string
  type?: string | readonly string[]
  scheduleId?: string
  parentId?: string
  limit?: number
  /** Counts only together with `limit`. */
  offset?: number
}

export interface NewJob {
  type: string
  status: 'pending' | 'delayed'
  priority: number
  queue: string
  idempotencyKey: string | null
  scheduleId: string | null
  scheduledAt: number
  maxAttempts: number
  input: unknown
  parentId: string | null
  metadata: Record<string, unknown>
  timeoutMs: number | null
}

interface NewJobFileRef {
  fileEntryId: string
  /** The job's id. */
  sourceId: string
  role: 'input' | 'mask'
}

/**
 * The jobs as they are stored, and the steps from one status to the next. A job that has ended stays as it is:
 * steps that come too late change nothing. What runs when is up to the JobManager.
 */
export class JobService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  // ---- reading ----------------------------------------------------------------------------------------

  /** Newest first. */
  list({ status, queue, type, scheduleId, parentId, limit, offset = 0 }: JobFilter = {}): JobSnapshot[] {
    const types = typeof type === 'string' ? [type] : type
    const conditions: (SQL | undefined)[] = [
      status?.length ? inArray(jobTable.status, [...status]) : undefined,
      types?.length ? inArray(jobTable.type, [...types]) : undefined,
      queue === undefined ? undefined : eq(jobTable.queue, queue),
      scheduleId === undefined ? undefined : eq(jobTable.scheduleId, scheduleId),
      parentId === undefined ? undefined : eq(jobTable.parentId, parentId),
    ]
    const query = this.database
      .getDb()
      .select()
      .from(jobTable)
      .where(and(...conditions))
      .orderBy(desc(jobTable.createdAt))
    const rows = limit === undefined ? query.all() : query.limit(limit).offset(offset).all()
    return rows.map(rowToSnapshot)
  }

  getById(id: string): JobSnapshot | null {
    return toSnapshot(queries(this.database.getDb()).byId.get({ id }))
  }

  findActiveByIdempotencyKey(key: string): JobSnapshot | null {
    return this.findActiveByIdempotencyKeyTx(this.database.getDb(), key)
  }

  findActiveByIdempotencyKeyTx(tx: DbOrTx, key: string): JobSnapshot | null {
    return toSnapshot(queries(tx).activeByKey.get({ key }))
  }

  countRunningByQueueTx(tx: DbOrTx, queue: string): number {
    return queries(tx).runningOfQueue.get({ queue })!.count
  }

  countRunningGlobalTx(tx: DbOrTx): number {
    return queries(tx).running.get()!.count
  }

  getDistinctActiveQueues(): { queue: string; type: string }[] {
    return this.database
      .getDb()
      .selectDistinct({ queue: jobTable.queue, type: jobTable.type })
      .from(jobTable)
      .where(inArray(jobTable.status, ACTIVE_JOB_STATUSES))
      .all()
  }

  /** What was running or to be cancelled when the program ended, and all of `types`; newest first. */
  listLeftovers(types: readonly string[]): JobSnapshot[] {
    const isLeft = or(
      eq(jobTable.status, 'running'),
      eq(jobTable.cancelRequested, true),
      inArray(jobTable.type, [...types]),
    )
    return this.database
      .getDb()
      .select()
      .from(jobTable)
      .where(and(isActive, isLeft))
      .orderBy(desc(jobTable.createdAt))
      .all()
      .map(rowToSnapshot)
  }

  /** The last `count` of a schedule's jobs that have ended, latest first. */
  listRecentTerminalByScheduleId(scheduleId: string, count: number): JobSnapshot[] {
    return this.database
      .getDb()
      .select()
      .from(jobTable)
      .where(and(eq(jobTable.scheduleId, scheduleId), hasEnded))
      .orderBy(desc(jobTable.finishedAt))
      .limit(count)
      .all()
      .map(rowToSnapshot)
  }

  // ---- from one status to the next --------------------------------------------------------------------

  create(job: NewJob): JobSnapshot {
    return this.database.withWriteTx((tx) => this.createTx(tx, job))
  }

  createTx(tx: Tx, { input, metadata, ...columns }: NewJob): JobSnapshot {
    const row = queries(tx).insert.get({
      ...columns,
      id: v7(),
      input: JSON.stringify(input ?? null),
      metadata: JSON.stringify(metadata),
      now: Date.now(),
    })
    return rowToSnapshot(row)
  }

  /** The next waiting jobs of the queue, at most `count`, which run from now on. */
  claimNextPendingTx(tx: Tx, queue: string, count = 1): JobSnapshot[] {
    const rows = queries(tx).claim.all({ queue, count, now: Date.now() })
    return rows.toSorted(byTurn).map(rowToSnapshot)
  }

  /** The job as it has ended; null: it had ended before, or there is none. */
  setTerminalTx(
    db: DbOrTx,
    id: string,
    status: TerminalJobStatus,
    output: unknown,
    error: JobError | null,
  ): JobSnapshot | null {
    const row = queries(db).end.get({
      id,
      status,
      output: output == null ? null : JSON.stringify(output),
      error: error && JSON.stringify(error),
      now: Date.now(),
    })
    return toSnapshot(row)
  }

  /** A running job waits for its next run. Null: it was not running any more. */
  setDelayedRetryTx(
    db: DbOrTx,
    id: string,
    attempt: number,
    scheduledAt: number,
    error: JobError | null,
  ): JobSnapshot | null {
    const changes = { status: 'delayed', attempt, scheduledAt, error } as const
    return toSnapshot(db.update(jobTable).set(changes).where(isRunning(id)).returning().get())
  }

  /** A running job that was interrupted takes its old place in the queue again. */
  setPendingTx(db: DbOrTx, id: string, attempt: number): JobSnapshot | null {
    const changes = { status: 'pending', attempt } as const
    return toSnapshot(db.update(jobTable).set(changes).where(isRunning(id)).returning().get())
  }

  setCancelRequestedTx(db: DbOrTx, id: string): void {
    db.update(jobTable)
      .set({ cancelRequested: true })
      .where(and(eq(jobTable.id, id), isActive))
      .run()
  }

  /** Merges the keys of `patch` into what the handler of a running job remembers. */
  patchMetadata(id: string, patch: Record<string, unknown>): void {
    this.database.withWriteTx((tx) => {
      const row = queries(tx).byId.get({ id })
      if (row?.status !== 'running') return
      const metadata = { ...row.metadata, ...patch }
      tx.update(jobTable).set({ metadata }).where(eq(jobTable.id, id)).run()
    })
  }

  /** How many delayed jobs, of one queue or of all, are due by now and wait for a free place from now on. */
  promoteDelayedDue(now: number, queue?: string): number {
    const ofQueue = queue === undefined ? undefined : eq(jobTable.queue, queue)
    return this.database
      .getDb()
      .update(jobTable)
      .set({ status: 'pending' })
      .where(and(ofQueue, eq(jobTable.status, 'delayed'), lte(jobTable.scheduledAt, now)))
      .run().changes
  }

  /** Cancels what waits, and marks what runs: whoever runs it has to end it. */
  cancelManyTx(
    tx: Tx,
    { queue, type }: { queue?: string; type?: string },
    error: JobError,
  ): { runningIds: string[]; cancelledIds: string[]; transitioned: number } {
    const matches = and(
      queue === undefined ? undefined : eq(jobTable.queue, queue),
      type === undefined ? undefined : eq(jobTable.type, type),
    )
    const idsOf = (rows: { id: string }[]) => rows.map((row) => row.id)
    const runningIds = idsOf(
      tx
        .update(jobTable)
        .set({ cancelRequested: true })
        .where(and(matches, eq(jobTable.status, 'running')))
        .returning({ id: jobTable.id })
        .all(),
    )
    const cancelledIds = idsOf(
      tx
        .update(jobTable)
        .set({ status: 'cancelled', finishedAt: Date.now(), error })
        .where(and(matches, inArray(jobTable.status, ['pending', 'delayed'])))
        .returning({ id: jobTable.id })
        .all(),
    )
    return { runningIds, cancelledIds, transitioned: cancelledIds.length }
  }

  // ---- forgetting -------------------------------------------------------------------------------------

  /** How many jobs it deleted, at most `limit`. */
  pruneTerminalOlderThan(cutoff: number, limit = Number.MAX_SAFE_INTEGER): number {
    const db = this.database.getDb()
    const old = db
      .select({ id: jobTable.id })
      .from(jobTable)
      .where(and(hasEnded, lt(jobTable.finishedAt, cutoff)))
      .limit(limit)
    return db.delete(jobTable).where(inArray(jobTable.id, old)).run().changes
  }

  pruneTerminalKeepLatestPerType(keep: number, limit?: number): number {
    return this.database.withWriteTx((tx) => this.pruneTerminalKeepLatestPerTypeTx(tx, keep, limit))
  }

  pruneTerminalKeepLatestPerTypeTx(tx: Tx, keep: number, limit = Number.MAX_SAFE_INTEGER): number {
    const surplus = sql`
      select id from (
        select id, row_number() over (partition by type order by finished_at desc) as place
        from ${jobTable} where ${hasEnded})
      where place > ${keep} limit ${limit}`
    return tx
      .delete(jobTable)
      .where(sql`${jobTable.id} in (${surplus})`)
      .run().changes
  }

  // ---- files ------------------------------------------------------------------------------------------

  /** The files stay as long as the job is known. */
  addFileRefsTx(tx: Tx, refs: readonly NewJobFileRef[]): void {
    if (refs.length > 0)
      tx.insert(jobFileRefTable)
        .values([...refs])
        .run()
  }
}

export const jobService = new JobService()
registerDataService('JobService', jobService)

type JobRow = typeof jobTable.$inferSelect

const isActive = inArray(jobTable.status, ACTIVE_JOB_STATUSES)
const hasEnded = inArray(jobTable.status, TERMINAL_JOB_STATUSES)
const isRunning = (id: string) => and(eq(jobTable.id, id), eq(jobTable.status, 'running'))

const queries = prepareOnce((db) => {
  const given = (name: string) => sql`${sql.placeholder(name)}`
  const isInQueue = eq(jobTable.queue, given('queue'))
  const count = db.select({ count: sql<number>`count(*)` }).from(jobTable)
  const isClaimable = and(eq(jobTable.status, 'pending'), eq(jobTable.cancelRequested, false))
  const next = db
    .select({ id: jobTable.id })
    .from(jobTable)
    // Whatever its time says, for the clock may have been set back. What waits for a moment is "delayed".
    .where(and(isInQueue, isClaimable))
    .orderBy(jobTable.priority, jobTable.scheduledAt)
    .limit(sql.placeholder('count'))
  return {
    byId: db
      .select()
      .from(jobTable)
      .where(eq(jobTable.id, given('id')))
      .prepare(),
    activeByKey: db
      .select()
      .from(jobTable)
      // In the words of the index, which SQLite would not use otherwise.
      .where(
        sql`${jobTable.idempotencyKey} = ${given('key')} and status not in ('completed', 'failed', 'cancelled')`,
      )
      .prepare(),
    running: count.where(eq(jobTable.status, 'running')).prepare(),
    runningOfQueue: count.where(and(isInQueue, eq(jobTable.status, 'running'))).prepare(),
    insert: db
      .insert(jobTable)
      .values({
        id: given('id'),
        type: given('type'),
        status: given('status'),
        priority: given('priority'),
        queue: given('queue'),
        idempotencyKey: given('idempotencyKey'),
        scheduleId: given('scheduleId'),
        scheduledAt: given('scheduledAt'),
        maxAttempts: given('maxAttempts'),
        input: given('input'),
        parentId: given('parentId'),
        metadata: given('metadata'),
        timeoutMs: given('timeoutMs'),
        createdAt: given('now'),
        updatedAt: given('now'),
      })
      .returning()
      .prepare(),
    claim: db
      .update(jobTable)
      .set({ status: 'running', startedAt: given('now'), updatedAt: given('now') })
      .where(inArray(jobTable.id, next))
      .returning()
      .prepare(),
    end: db
      .update(jobTable)
      .set({
        status: given('status'),
        output: given('output'),
        error: given('error'),
        finishedAt: given('now'),
        updatedAt: given('now'),
      })
      .where(and(eq(jobTable.id, given('id')), isActive))
      .returning()
      .prepare(),
  }
})

const byTurn = (a: JobRow, b: JobRow): number => a.priority - b.priority || a.scheduledAt - b.scheduledAt

const toSnapshot = (row: JobRow | undefined): JobSnapshot | null => (row ? rowToSnapshot(row) : null)

function rowToSnapshot(row: JobRow): JobSnapshot {
  return {
    id: row.id,
    type: row.type,
    status: row.status,
    priority: row.priority,
    queue: row.queue,
    idempotencyKey: row.idempotencyKey,
    scheduleId: row.scheduleId,
    scheduledAt: timestampToISO(row.scheduledAt),
    startedAt: row.startedAt === null ? null : timestampToISO(row.startedAt),
    finishedAt: row.finishedAt === null ? null : timestampToISO(row.finishedAt),
    attempt: row.attempt,
    maxAttempts: row.maxAttempts,
    input: row.input,
    output: row.output,
    error: row.error === null ? null : readError(row.id, row.error),
    parentId: row.parentId,
    cancelRequested: row.cancelRequested,
    metadata: row.metadata,
    timeoutMs: row.timeoutMs,
    ...timesOf(row),
  }
}

function readError(rowId: string, stored: unknown): JobError {
  const { data, error } = JobErrorSchema.safeParse(stored)
  if (data) return data
  const issues = error.issues.map((issue) => issue.message)
  logger.warn('Job error column failed schema validation — using sentinel', { rowId, issues })
  return {
    code: JOB_ERROR_CODES.CORRUPT_ERROR_ROW,
    message: 'Persisted error column did not match JobErrorSchema',
    retryable: false,
  }
}
