import { DataApiErrorFactory } from '@shared/data/api/errors'
import {
  type CatchUpPolicy,
  CatchUpPolicySchema,
  CORRUPT_TRIGGER,
  JOB_ERROR_CODES,
  type JobScheduleSnapshot,
  type Trigger,
  TriggerSchema,
  triggersEqual,
} from '@shared/data/job'
import { and, eq, sql } from 'drizzle-orm'
import type { z } from 'zod'

import { loggerService } from '../../core/logger'
import { defaultHandlersFor, withSqliteErrors } from '../db/constraints'
import { applicationDatabase, type DataSource } from '../db/dataSource'
import type { DbOrTx, Tx } from '../db/DbService'
import { timesOf, timestampToISO } from '../db/rows'
import { jobScheduleTable } from '../db/schema'
import { registerDataService } from '../registry'

const logger = loggerService.withContext('DataApi:JobScheduleService')

export interface NewJobSchedule {
  type: string
  /** Null: the one schedule of its type that needs no name. */
  name: string | null
  trigger: Trigger
  jobInputTemplate: unknown
  catchUpPolicy: CatchUpPolicy
  enabled?: boolean
  metadata?: Record<string, unknown>
}

export type JobSchedulePatch = Partial<Omit<NewJobSchedule, 'type'>>

const MAX_NAME_LENGTH = 200

/** What creates jobs again and again, as it is stored. Their timers are up to the JobManager. */
export class JobScheduleService {
  constructor(private readonly database: DataSource = applicationDatabase) {}

  // ---- reading ----------------------------------------------------------------------------------------

  /** Oldest first. */
  listAll({ type, enabled, limit, offset = 0 }: ListSchedules = {}): JobScheduleSnapshot[] {
    const query = this.database
      .getDb()
      .select()
      .from(jobScheduleTable)
      .where(
        and(
          type === undefined ? undefined : eq(jobScheduleTable.type, type),
          enabled === undefined ? undefined : eq(jobScheduleTable.enabled, enabled),
        ),
      )
      .orderBy(jobScheduleTable.createdAt)
    const rows = limit === undefined ? query.all() : query.limit(limit).offset(offset).all()
    return rows.map(rowToSnapshot)
  }

  listEnabled(): JobScheduleSnapshot[] {
    return this.listAll({ enabled: true })
  }

  getById(id: string): JobScheduleSnapshot | null {
    return this.getByIdTx(this.database.getDb(), id)
  }

  getByIdTx(tx: DbOrTx, id: string): JobScheduleSnapshot | null {
    const row = tx.select().from(jobScheduleTable).where(eq(jobScheduleTable.id, id)).get()
    return row ? rowToSnapshot(row) : null
  }

  /** Without a name: the unnamed one. */
  getByTypeAndName(type: string, name: string | null): JobScheduleSnapshot | null {
    const row = this.database
      .getDb()
      .select()
      .from(jobScheduleTable)
      .where(and(eq(jobScheduleTable.type, type), eq(jobScheduleTable.name, name ?? '')))
      .get()
    return row ? rowToSnapshot(row) : null
  }

  listNamesForType(type: string): string[] {
    return this.listAll({ type }).map((schedule) => schedule.name ?? '')
  }

  /** It has had its last run, or can't have any. */
  isSpent({ id, trigger, lastRun }: JobScheduleSnapshot): boolean {
    if (trigger.kind === 'cron') return trigger.limit !== undefined && this.getFiresLeft(id) === 0
    if (trigger.kind !== 'once') return false
    return triggersEqual(trigger, CORRUPT_TRIGGER) || (lastRun !== null && Date.parse(lastRun) >= trigger.at)
  }

  // ---- writing ----------------------------------------------------------------------------------------

  create(schedule: NewJobSchedule): JobScheduleSnapshot {
    return this.database.withWriteTx((tx) => this.createTx(tx, schedule))
  }

  createTx(tx: Tx, { type, name, ...schedule }: NewJobSchedule): JobScheduleSnapshot {
    const { SCHEDULE_NAME_CONFLICT, SCHEDULE_SINGLETON_EXISTS } = JOB_ERROR_CODES
    const conflict = name
      ? `${SCHEDULE_NAME_CONFLICT}: name "${name}" already exists for type "${type}"`
      : `${SCHEDULE_SINGLETON_EXISTS}: type "${type}" already has a singleton schedule (no name)`
    const row = writeNamed('<auto>', conflict, () =>
      tx
        .insert(jobScheduleTable)
        .values({ type, name: name ?? '', ...schedule })
        .returning()
        .get(),
    )
    logger.info('JobSchedule created', { id: row.id, type, name })
    return rowToSnapshot(row)
  }

  /** Null: there is no such schedule. The times of its last and next run stay, also with a new trigger. */
  updateTx(tx: Tx, id: string, { name, ...patch }: JobSchedulePatch): JobScheduleSnapshot | null {
    const conflict = `${JOB_ERROR_CODES.SCHEDULE_NAME_CONFLICT}: name "${name}" already exists (id=${id})`
    const row = writeNamed(id, conflict, () =>
      tx
        .update(jobScheduleTable)
        .set({ ...patch, name: name === null ? '' : name })
        .where(eq(jobScheduleTable.id, id))
        .returning()
        .get(),
    )
    if (!row) return null
    logger.info('JobSchedule updated', { id })
    return rowToSnapshot(row)
  }

  markFired(id: string, firedAt: number, nextRun: number | null): void {
    this.database
      .getDb()
      .update(jobScheduleTable)
      .set({ lastRun: firedAt, nextRun })
      .where(eq(jobScheduleTable.id, id))
      .run()
  }

  /** Of a trigger with a limit. It is kept inside the trigger, so that a new one counts anew. */
  keepFiresLeft(id: string, left: number): void {
    const trigger = sql`json_set(${jobScheduleTable.trigger}, '$.left', ${left})`
    this.database.getDb().update(jobScheduleTable).set({ trigger }).where(eq(jobScheduleTable.id, id)).run()
  }

  /** Null: it never fired, or has no limit. */
  getFiresLeft(id: string): number | null {
    const left = sql<number | null>`${jobScheduleTable.trigger} ->> 'left'`
    const row = this.database
      .getDb()
      .select({ left })
      .from(jobScheduleTable)
      .where(eq(jobScheduleTable.id, id))
      .get()
    return row?.left ?? null
  }

  /** Its jobs stay. False: there was no such schedule. */
  delete(id: string): boolean {
    const deletion = this.database.getDb().delete(jobScheduleTable).where(eq(jobScheduleTable.id, id))
    return deletion.run().changes > 0
  }

  assertValidName(name: string): void {
    if (name.trim() === '') throw refuseName('must not be empty')
    if (name.length > MAX_NAME_LENGTH) throw refuseName(`must not exceed ${MAX_NAME_LENGTH} characters`)
    if (name.startsWith('__')) throw refuseName('must not begin with "__"')
    if (/[\0\t\n\r]/.test(name)) throw refuseName('must not contain line breaks or tabs')
  }
}

export const jobScheduleService = new JobScheduleService()
registerDataService('JobScheduleService', jobScheduleService)

interface ListSchedules {
  type?: string
  enabled?: boolean
  limit?: number
  /** Counts only together with `limit`. */
  offset?: number
}

function writeNamed<T>(id: string, conflict: string, write: () => T): T {
  return withSqliteErrors(write, {
    ...defaultHandlersFor('JobSchedule', id),
    unique: () => DataApiErrorFactory.conflict(conflict, 'JobSchedule'),
  })
}

function refuseName(reason: string): Error {
  return DataApiErrorFactory.validation({ name: [reason] }, `The name ${reason}`)
}

function rowToSnapshot(row: typeof jobScheduleTable.$inferSelect): JobScheduleSnapshot {
  const { id, type, name, trigger, jobInputTemplate, enabled, nextRun, lastRun, metadata } = row
  const orElse = <T>(schema: z.ZodType<T>, stored: unknown, fallback: T, warning: string): T => {
    const { success, data, error } = schema.safeParse(stored)
    if (success) return data
    logger.warn(warning, { id, issues: error.issues.map((issue) => issue.message) })
    return fallback
  }
  return {
    id,
    type,
    name: name || null,
    trigger: orElse(
      TriggerSchema,
      trigger,
      CORRUPT_TRIGGER,
      'JobSchedule trigger failed schema validation — using once-at-epoch sentinel',
    ),
    jobInputTemplate,
    enabled,
    nextRun: nextRun === null ? null : timestampToISO(nextRun),
    lastRun: lastRun === null ? null : timestampToISO(lastRun),
    catchUpPolicy: orElse<CatchUpPolicy>(
      CatchUpPolicySchema,
      row.catchUpPolicy,
      { kind: 'skip-missed' },
      'JobSchedule catchUpPolicy failed schema validation — defaulting to skip-missed',
    ),
    metadata,
    ...timesOf(row),
  }
}
