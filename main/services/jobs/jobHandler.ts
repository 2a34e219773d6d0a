import type { JobError, JobSnapshot } from '@shared/data/job'

import type { ContextLogger } from '../../core/logger'
import type { RetryPolicy } from './retryPolicy'

/** What a service knows how to do: the work of one job type. How jobs end is told in README.md. */
export interface JobHandler<Input = unknown> {
  /** One run. Its value is stored as the job's output, so it must be plain data. */
  execute(context: JobContext<Input>): unknown
  /** Default: the type. */
  defaultQueue?(input: Input): string
  /** How many jobs of the queue run at once; default: 1. Who first uses a queue decides. */
  defaultConcurrency?: number
  defaultRetryPolicy?: Partial<RetryPolicy>
  /** For one run; default: no limit. */
  defaultTimeoutMs?: number
  /** How long a run has to end once its signal is aborted. */
  cancelTimeoutMs?: number
  /** What the next start does with a job during which the program has ended; default: "abandon". */
  recovery?: 'retry' | 'abandon' | 'singleton'
  onSettled?(event: JobSettledEvent): unknown
  /** At start, for a schedule that was due while the program was not running. */
  onMissed?(event: JobMissedEvent): unknown
}

export interface JobContext<Input = unknown> {
  jobId: string
  input: Input
  /** As it was when the run began. */
  metadata: Record<string, unknown>
  /** Stop and throw when it aborts. */
  signal: AbortSignal
  /** 0 to 100; the details are shown beside it. */
  reportProgress(progress: number, details?: Record<string, unknown>): void
  /** Remembers the keys of `patch` for later runs, also after a restart. */
  patchMetadata(patch: Record<string, unknown>): Promise<void>
  logger: ContextLogger
}

export type JobSettledEvent = Pick<
  JobSnapshot,
  'type' | 'scheduleId' | 'parentId' | 'status' | 'input' | 'output' | 'attempt' | 'metadata'
> & { jobId: string; error: JobError | null }

export interface JobMissedEvent {
  scheduleId: string
  type: string
  missedCount: 1
  lastFireAt: number | null
}

export interface JobHandle {
  id: string
  /** As it was when the handle was made. */
  snapshot: JobSnapshot
  /** The job as it has ended. Never rejects. */
  finished: Promise<JobSnapshot>
}

export interface EnqueueOptions {
  queue?: string
  /** Lower runs first; default: 0. */
  priority?: number
  /** While a job with this key has not ended, it is returned instead of a second one. */
  idempotencyKey?: string
  scheduleId?: string
  /** Milliseconds since the epoch; default: now. */
  scheduledAt?: number
  maxAttempts?: number
  timeoutMs?: number
  parentId?: string
  metadata?: Record<string, unknown>
}

export interface CancelResult {
  outcome: 'cancelled' | 'timed-out' | 'not-cancellable'
}
