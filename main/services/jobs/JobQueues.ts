import { JOB_ERROR_CODES, type JobError, type JobSnapshot, type TerminalJobStatus } from '@shared/data/job'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { setImmediate as nextTurn } from 'node:timers/promises'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import type { Tx } from '../../data/db/DbService'
import { jobService } from '../../data/job/JobService'

const logger = loggerService.withContext('JobManager')

/** Above the concurrency of any one queue, so that none keeps the others waiting. */
const GLOBAL_MAX_CONCURRENCY = 16

/** When jobs may begin. */
export interface JobGate {
  readonly isAutonomySuspended: boolean
  readonly isShuttingDown: boolean
}

interface JobEnd {
  job: JobSnapshot
  status: TerminalJobStatus
  output?: unknown
  error?: JobError | null
}

interface Runner {
  onBegin(job: JobSnapshot): void
  onEnd(job: JobSnapshot): void
}

interface Queue {
  name: string
  concurrency: number
}

/**
 * Gives the places of each queue to its next jobs. What begins and what ends at the same time is written in one
 * transaction, a round: thousands of short jobs would otherwise keep the disk busy with tiny ones. Between two
 * rounds windows and timers have the thread.
 */
export class JobQueues {
  private readonly queues = new Map<string, Queue>()
  private readonly toFill = new Set<string>()
  /** Queues that found all places of the program taken. */
  private readonly heldUp = new Set<string>()
  private readonly ends: (JobEnd & { resolve(isNew: boolean): void })[] = []
  /** Ends that could not be stored, because the disk was full for example. */
  private readonly unwritten = new Map<string, JobSnapshot>()
  private isAtWork = false

  constructor(
    private readonly gate: JobGate,
    private readonly runner: Runner,
  ) {}

  /** The first who uses a queue decides how many of its jobs run at once. */
  ensure(name: string, concurrency = 1): void {
    if (!this.queues.has(name)) this.queues.set(name, { name, concurrency })
  }

  /** Fills the free places of a queue, in the next round: whatever is enqueued until then counts too. */
  dispatch(name: string): void {
    this.toFill.add(name)
    void this.work()
  }

  dispatchAll(): void {
    for (const name of this.queues.keys()) this.dispatch(name)
  }

  /** A job of the queue does not run any more. */
  dispatchFreed(name: string): void {
    for (const other of this.heldUp) this.toFill.add(other)
    this.heldUp.clear()
    this.dispatch(name)
  }

  /** Resolves when the end is written and told. False: the job had ended before, and stays as it is. */
  end(end: JobEnd): Promise<boolean> {
    return new Promise((resolve) => {
      this.ends.push({ ...end, resolve })
      this.dispatchFreed(end.job.queue)
    })
  }

  /** Until its end is stored, a job keeps its place. */
  writeMissingEnds(): void {
    for (const [id, { queue, error }] of this.unwritten) {
      jobService.setTerminalTx(application.get('DbService').getDb(), id, 'failed', null, error)
      this.unwritten.delete(id)
      this.dispatchFreed(queue)
    }
  }

  private async work(): Promise<void> {
    if (this.isAtWork) return
    this.isAtWork = true
    try {
      while (this.toFill.size > 0) {
        await nextTurn()
        this.playRound()
      }
    } finally {
      this.isAtWork = false
    }
  }

  private playRound(): void {
    const ends = this.ends.splice(0)
    const names = [...this.toFill]
    this.toFill.clear()
    let ended: (JobSnapshot | null)[]
    let begun: JobSnapshot[] = []
    try {
      ;[ended, begun] = application.get('DbService').withWriteTx((tx) => {
        const written = ends.map(({ job, status, output, error = null }) =>
          jobService.setTerminalTx(tx, job.id, status, output, error),
        )
        return [written, names.flatMap((name) => this.claim(tx, name))]
      })
    } catch (error) {
      logger.error('dispatch transaction failed', { queues: names, error })
      // One end that can't be stored must not keep the others from it.
      ended = ends.map((end) => this.writeEnd(end))
      if (ends.length > 0) for (const name of names) this.toFill.add(name)
    }
    for (const job of begun) this.runner.onBegin(job)
    for (const [index, end] of ends.entries()) {
      const job = ended[index] ?? findLost(end)
      if (job) this.runner.onEnd(job)
      end.resolve(job !== null)
    }
  }

  private claim(tx: Tx, name: string): JobSnapshot[] {
    const queue = this.queues.get(name)
    if (!queue || this.gate.isAutonomySuspended || this.gate.isShuttingDown) return []
    const free = queue.concurrency - jobService.countRunningByQueueTx(tx, name)
    const freeInAll = GLOBAL_MAX_CONCURRENCY - jobService.countRunningGlobalTx(tx)
    if (free > freeInAll) this.heldUp.add(name)
    const count = Math.min(free, freeInAll)
    return count > 0 ? jobService.claimNextPendingTx(tx, name, count) : []
  }

  /** Answers a failure where the end can't be stored: whoever waits for the job must not wait for ever. */
  private writeEnd({ job, status, output, error = null }: JobEnd): JobSnapshot | null {
    const { id: jobId } = job
    try {
      return jobService.setTerminalTx(application.get('DbService').getDb(), jobId, status, output, error)
    } catch (err) {
      logger.error('finalizeJob: tx failed — synthesizing failed snapshot to release slot', {
        jobId,
        status,
        err,
      })
      const failed = failedToEnd(job, getErrorMessage(err))
      // An output that is not plain data can't be stored, but the failure can.
      if (output != null) return this.writeEnd({ job, status: 'failed', error: failed.error })
      this.unwritten.set(jobId, failed)
      return failed
    }
  }
}

/** The job may be gone from the store altogether, but somebody waits for its end. */
function findLost({ job, status }: JobEnd): JobSnapshot | null {
  if (jobService.getById(job.id)) return null
  logger.warn('finalizeJob: row disappeared after terminal write', { jobId: job.id, status })
  return failedToEnd(job, 'row disappeared after terminal write')
}

const failedToEnd = (job: JobSnapshot, message: string): JobSnapshot => ({
  ...job,
  status: 'failed',
  finishedAt: new Date().toISOString(),
  error: { code: JOB_ERROR_CODES.FINALIZE_TX_FAILED, message, retryable: true },
})
