import { z } from 'zod'

export * from './agentTask'
export * from './schedule'

export const ACTIVE_JOB_STATUSES = ['pending', 'delayed', 'running'] as const
export const TERMINAL_JOB_STATUSES = ['completed', 'failed', 'cancelled'] as const
export type TerminalJobStatus = (typeof TERMINAL_JOB_STATUSES)[number]
export type JobStatus = (typeof ACTIVE_JOB_STATUSES)[number] | TerminalJobStatus

export const isTerminalJobStatus = (status: JobStatus): status is TerminalJobStatus =>
  (TERMINAL_JOB_STATUSES as readonly JobStatus[]).includes(status)

/** Codes of job errors, both thrown ones and those stored with a job. */
export const JOB_ERROR_CODES = {
  UNKNOWN_TYPE: 'JOB_UNKNOWN_TYPE',
  PAYLOAD_TOO_LARGE: 'JOB_PAYLOAD_TOO_LARGE',
  INVALID_MAX_ATTEMPTS: 'JOB_INVALID_MAX_ATTEMPTS',
  INVALID_TIMEOUT_MS: 'JOB_INVALID_TIMEOUT_MS',
  CANCEL_REASON_TOO_LONG: 'JOB_CANCEL_REASON_TOO_LONG',
  CANCELLED: 'JOB_CANCELLED',
  HANDLER_THREW: 'JOB_HANDLER_THREW',
  TIMED_OUT: 'JOB_TIMED_OUT',
  /** The program ended while the job was running. */
  INTERRUPTED: 'JOB_INTERRUPTED',
  FINALIZE_TX_FAILED: 'JOB_FINALIZE_TX_FAILED',
  CORRUPT_ERROR_ROW: 'JOB_CORRUPT_ERROR_ROW',
  SCHEDULE_NAME_CONFLICT: 'JOB_SCHEDULE_NAME_CONFLICT',
  SCHEDULE_SINGLETON_EXISTS: 'JOB_SCHEDULE_SINGLETON_EXISTS',
  SCHEDULE_NAME_REQUIRED: 'JOB_SCHEDULE_NAME_REQUIRED',
  SCHEDULE_NOT_FOUND_BY_NAME: 'JOB_SCHEDULE_NOT_FOUND_BY_NAME',
} as const

/** `retryable`: the same job may succeed when it is started again. */
export const JobErrorSchema = z.object({ code: z.string(), message: z.string(), retryable: z.boolean() })
export type JobError = z.infer<typeof JobErrorSchema>

/** A background job. Windows find it in the shared cache under "jobs.state." and its id. */
export type JobSnapshot = {
  id: string
  type: string
  status: JobStatus
  /** Lower numbers run first. */
  priority: number
  queue: string
  idempotencyKey: string | null
  scheduleId: string | null
  scheduledAt: string
  startedAt: string | null
  finishedAt: string | null
  /** Number of runs before the current one. */
  attempt: number
  maxAttempts: number
  input: unknown
  output: unknown
  error: JobError | null
  parentId: string | null
  cancelRequested: boolean
  /** What the job's handler keeps from one run to the next. */
  metadata: Record<string, unknown>
  timeoutMs: number | null
  createdAt: string
  updatedAt: string
}

/** Prefix of shared-cache keys for the progress of jobs; the job's id follows. */
export const JOB_PROGRESS_KEY_PREFIX = 'jobs.progress.'
