import { sql } from 'drizzle-orm'
import {
  check,
  index,
  integer,
  sqliteTable,
  text,
  uniqueIndex,
  type AnySQLiteColumn,
} from 'drizzle-orm/sqlite-core'

import { bool, createUpdateTimestamps, json, uuidPrimaryKey, uuidPrimaryKeyOrdered } from '../columns'
import { fileRefColumns, fileRefIndexes } from './fileEntry'

type JobTrigger =
  | { kind: 'cron'; expr: string; timezone?: string; limit?: number }
  | { kind: 'interval'; ms: number; anchor?: number }
  | { kind: 'once'; at: number }

type JobFailure = { code: string; message: string; retryable: boolean }

export const jobScheduleTable = sqliteTable(
  'job_schedule',
  {
    id: uuidPrimaryKey(),
    type: text().notNull(),
    /** Empty for the one unnamed schedule of a type. */
    name: text().notNull().default(''),
    trigger: json<JobTrigger>().notNull(),
    jobInputTemplate: json<unknown>().notNull(),
    enabled: bool().notNull().default(true),
    nextRun: integer(),
    lastRun: integer(),
    catchUpPolicy: json<{ kind: string; minutes?: number }>().notNull(),
    metadata: json<Record<string, unknown>>().notNull().default({}),
    ...createUpdateTimestamps,
  },
  (t) => [
    uniqueIndex('job_schedule_type_name_uq').on(t.type, t.name),
    index('job_schedule_enabled_next_run_idx').on(t.enabled, t.nextRun),
    index('job_schedule_type_idx').on(t.type),
  ],
)

export const jobTable = sqliteTable(
  'job',
  {
    id: uuidPrimaryKeyOrdered(),
    type: text().notNull(),
    status: text({ enum: ['pending', 'delayed', 'running', 'completed', 'failed', 'cancelled'] }).notNull(),
    /** Lower runs first. */
    priority: integer().notNull().default(0),
    queue: text().notNull(),
    idempotencyKey: text(),
    scheduleId: text().references(() => jobScheduleTable.id, { onDelete: 'set null' }),
    scheduledAt: integer().notNull(),
    startedAt: integer(),
    finishedAt: integer(),
    attempt: integer().notNull().default(0),
    maxAttempts: integer().notNull().default(3),
    /** The JSON text "null" for a job without input. */
    input: json<unknown>().notNull(),
    output: json<unknown>(),
    error: json<JobFailure>(),
    parentId: text().references((): AnySQLiteColumn => jobTable.id, { onDelete: 'set null' }),
    cancelRequested: bool().notNull().default(false),
    metadata: json<Record<string, unknown>>().notNull().default({}),
    timeoutMs: integer(),
    ...createUpdateTimestamps,
  },
  (t) => [
    check(
      'job_status_check',
      sql`status IN ('pending', 'delayed', 'running', 'completed', 'failed', 'cancelled')`,
    ),
    uniqueIndex('job_idempotency_key_partial_uq')
      .on(t.idempotencyKey)
      .where(sql`idempotency_key IS NOT NULL AND status NOT IN ('completed', 'failed', 'cancelled')`),
    index('job_queue_status_priority_scheduled_at_idx').on(t.queue, t.status, t.priority, t.scheduledAt),
    index('job_status_idx').on(t.status),
    index('job_schedule_id_finished_at_idx').on(t.scheduleId, t.finishedAt),
    index('job_parent_id_idx').on(t.parentId),
  ],
)

export const jobFileRefTable = sqliteTable(
  'job_file_ref',
  {
    ...fileRefColumns<'input' | 'mask'>(),
    sourceId: text()
      .notNull()
      .references(() => jobTable.id, { onDelete: 'cascade' }),
  },
  (t) => fileRefIndexes('job_file_ref', t),
)
