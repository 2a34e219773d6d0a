import {
  isTerminalJobStatus,
  JOB_PROGRESS_KEY_PREFIX,
  type JobError,
  type JobSnapshot,
} from '@shared/data/job'
import { endsWithin } from '@shared/utils/endsWithin'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../../core/application'
import { loggerService } from '../../core/logger'
import type { DbOrTx, Tx } from '../../data/db/DbService'
import { jobService, type NewJob } from '../../data/job/JobService'
import { MAX_TIMER_DELAY_MS } from '../scheduler/SchedulerService'
import { cancelled, describeUnknownType, JobManagerError, threw, timedOut, unknownType } from './jobErrors'
import type { CancelResult, EnqueueOptions, JobContext, JobHandle, JobHandler } from './jobHandler'
import { type JobGate, JobQueues } from './JobQueues'
import { computeBackoff, DEFAULT_RETRY_POLICY, type RetryPolicy } from './retryPolicy'
import { shareThread } from '../../core/shareThread'
import { settleLeftover } from './startupRecovery'

const logger = loggerService.withContext('JobManager')

const MAX_INPUT_BYTES = 1024 * 1024
const MAX_CANCEL_REASON_CHARS = 500
const DEFAULT_CANCEL_TIMEOUT_MS = 5000
/** Windows that ask later find the job in the database. */
const KEEP_STATE_MS = 5 * 60_000

interface Run {
  job: JobSnapshot
  controller: AbortController
  /** Set once somebody wants to cancel it. */
  cancelMessage?: string
  /** Never rejects. */
  ended: Promise<void>
}

/** Takes jobs from the store, runs them and writes down how they ended: see README.md. */
export class JobRunner {
  private readonly handlers = new Map<string, JobHandler>()
  private readonly runs = new Map<string, Run>()
  /** Jobs whose `onSettled` is at work. */
  private readonly settling = new Map<string, Promise<void>>()
  /** Behind the `finished` of handles. */
  private readonly waiters = new Map<string, PromiseWithResolvers<JobSnapshot>>()
  private hasBegunRecovery = false
  readonly queues: JobQueues

  constructor(private readonly gate: JobGate) {
    this.queues = new JobQueues(gate, this)
  }

  registerHandler(type: string, handler: JobHandler): void {
    this.handlers.set(type, handler)
  }

  getHandler(type: string): JobHandler | undefined {
    return this.handlers.get(type)
  }

  // ---- new jobs ---------------------------------------------------------------------------------------

  enqueue(type: string, input: unknown, options: EnqueueOptions = {}): JobHandle {
    const job = this.prepare(type, input, options)
    const existing = job.idempotencyKey && jobService.findActiveByIdempotencyKey(job.idempotencyKey)
    if (existing) {
      const revived = this.revive(application.get('DbService').getDb(), existing)
      if (revived) this.admit(revived)
      return this.reuse(revived ?? existing, job)
    }
    const snapshot = jobService.create(job)
    const handle = this.handleFor(snapshot)
    this.admit(snapshot)
    return handle
  }

  enqueueTx(tx: Tx, type: string, input: unknown, options: EnqueueOptions = {}): JobHandle {
    const job = this.prepare(type, input, options)
    const existing = job.idempotencyKey && jobService.findActiveByIdempotencyKeyTx(tx, job.idempotencyKey)
    const revived = existing ? this.revive(tx, existing) : null
    if (existing && !revived) return this.reuse(existing, job)
    const handle = this.handleFor(revived ?? jobService.createTx(tx, job))
    // A transaction is synchronous, so by then it has committed or rolled back.
    queueMicrotask(() => this.admitCommitted(handle.id, type))
    return handle
  }

  /**
   * A job that is asked for again before the start has settled what a crash has left: it runs again. Later, one that
   * seems to run without doing so has ended, and a full disk has kept its end from the store.
   */
  private revive(db: DbOrTx, { id, status, attempt }: JobSnapshot): JobSnapshot | null {
    if (this.hasBegunRecovery || status !== 'running' || this.runs.has(id)) return null
    return jobService.setPendingTx(db, id, attempt + 1)
  }

  private prepare(type: string, input: unknown = null, options: EnqueueOptions): NewJob {
    const handler = this.handlers.get(type)
    if (!handler) {
      const knownTypes = [...this.handlers.keys()]
      throw new JobManagerError('UNKNOWN_TYPE', describeUnknownType(type), { type, knownTypes })
    }
    const sizeBytes = JSON.stringify(input).length
    if (sizeBytes > MAX_INPUT_BYTES) {
      throw new JobManagerError('PAYLOAD_TOO_LARGE', 'Job input payload exceeds 1MB', { type, sizeBytes })
    }
    const { maxAttempts = policyOf(handler).maxAttempts, timeoutMs = handler.defaultTimeoutMs } = options
    if (!isCount(maxAttempts)) {
      const message = 'maxAttempts must be an integer >= 1'
      throw new JobManagerError('INVALID_MAX_ATTEMPTS', message, { type, value: maxAttempts })
    }
    if (timeoutMs !== undefined && !isCount(timeoutMs)) {
      const message = 'timeoutMs must be an integer >= 1'
      throw new JobManagerError('INVALID_TIMEOUT_MS', message, { type, value: timeoutMs })
    }
    const now = Date.now()
    const scheduledAt = options.scheduledAt ?? now
    const queue = options.queue ?? handler.defaultQueue?.(input) ?? type
    this.queues.ensure(queue, handler.defaultConcurrency)
    return {
      type,
      status: scheduledAt > now ? 'delayed' : 'pending',
      priority: options.priority ?? 0,
      queue,
      idempotencyKey: options.idempotencyKey ?? null,
      scheduleId: options.scheduleId ?? null,
      scheduledAt,
      maxAttempts,
      input,
      parentId: options.parentId ?? null,
      metadata: options.metadata ?? {},
      timeoutMs: timeoutMs ?? null,
    }
  }

  private reuse(existing: JobSnapshot, { type, idempotencyKey: key }: NewJob): JobHandle {
    logger.debug('idempotencyKey match — returning existing handle', { type, key, existingId: existing.id })
    return this.handleFor(existing)
  }

  private handleFor(snapshot: JobSnapshot): JobHandle {
    const { id, status } = snapshot
    if (isTerminalJobStatus(status)) return { id, snapshot, finished: Promise.resolve(snapshot) }
    let waiter = this.waiters.get(id)
    if (!waiter) this.waiters.set(id, (waiter = Promise.withResolvers()))
    return { id, snapshot, finished: waiter.promise }
  }

  private admitCommitted(id: string, type: string): void {
    try {
      const snapshot = jobService.getById(id)
      if (snapshot) {
        this.admit(snapshot)
        return
      }
      this.waiters.delete(id)
      logger.warn('enqueueTx: row absent after tx — rolled back, resolver discarded', { id, type })
    } catch (err) {
      logger.error('enqueueTx: post-commit side effects failed', { id, type, err })
    }
  }

  private admit(job: JobSnapshot): void {
    const { id, type, queue, status, scheduledAt } = job
    this.publish(job)
    logger.debug('Job enqueued', { id, type, queue, status, scheduledAt })
    if (status === 'delayed') this.wakeAt(`job:${id}`, job)
    else this.queues.dispatch(queue)
  }

  // ---- jobs that wait for their time ------------------------------------------------------------------

  private wakeAt(timerId: string, { queue, scheduledAt }: JobSnapshot): void {
    const trigger = { kind: 'once', at: Date.parse(scheduledAt) } as const
    application.get('SchedulerService').registerSchedule(timerId, trigger, () => {
      // A pause ends with a promotion of all that are due.
      if (this.gate.isAutonomySuspended) return
      jobService.promoteDelayedDue(Date.now(), queue)
      this.queues.dispatch(queue)
    })
  }

  /** Whatever is due, also where an earlier process had the timer or a full disk kept a queue from its work. */
  promoteDelayed(): number {
    const count = jobService.promoteDelayedDue(Date.now())
    this.queues.dispatchAll()
    return count
  }

  // ---- one run ----------------------------------------------------------------------------------------

  onBegin(job: JobSnapshot): void {
    const run: Run = { job, controller: new AbortController(), ended: Promise.resolve() }
    this.runs.set(job.id, run)
    this.publish(job)
    run.ended = this.perform(run)
  }

  private async perform(run: Run): Promise<void> {
    const { job } = run
    const limit = job.timeoutMs ?? Infinity
    const timer =
      limit <= MAX_TIMER_DELAY_MS
        ? setTimeout(() => void this.enforceTimeLimit(run, limit), limit)
        : undefined
    try {
      const handler = this.handlers.get(job.type)
      if (!handler) {
        await this.queues.end({ job, status: 'failed', error: unknownType(job.type) })
        return
      }
      const output = await handler.execute(this.contextOf(run))
      await this.queues.end({ job, status: 'completed', output })
    } catch (error) {
      await this.endFailedRun(run, error)
    } finally {
      clearTimeout(timer)
      this.runs.delete(job.id)
    }
  }

  private contextOf({ job, controller: { signal } }: Run): JobContext {
    return {
      jobId: job.id,
      input: job.input,
      metadata: job.metadata,
      signal,
      reportProgress: (progress, details) => {
        if (signal.aborted) return
        application.get('CacheService').setShared(progressKey(job.id), { ...details, progress })
      },
      patchMetadata: async (patch) => jobService.patchMetadata(job.id, patch),
      logger,
    }
  }

  private async endFailedRun({ job, cancelMessage, controller }: Run, thrown: unknown): Promise<void> {
    if (cancelMessage !== undefined) {
      await this.queues.end({ job, status: 'cancelled', error: cancelled(cancelMessage) })
      return
    }
    if (this.gate.isShuttingDown) {
      this.leaveToNextStart(job)
      return
    }
    const failures = job.attempt + 1
    const { signal } = controller
    const error = signal.aborted ? timedOut(getErrorMessage(signal.reason)) : threw(thrown)
    logger.warn('Job run failed', { jobId: job.id, type: job.type, failures, error: thrown })
    if (failures < job.maxAttempts) await this.scheduleRetry(job, failures, error)
    else await this.queues.end({ job, status: 'failed', error })
  }

  private async enforceTimeLimit({ job, controller, ended }: Run, limit: number): Promise<void> {
    if (controller.signal.aborted) return
    const message = `Job timed out after ${limit}ms`
    controller.abort(new Error(message))
    const graceMs = this.graceOf(job)
    if (await endsWithin(ended, graceMs)) return
    logger.warn('Job ignores its time limit — forcing terminal state', { jobId: job.id, graceMs })
    // Not again: this run may still be at work.
    await this.queues.end({ job, status: 'failed', error: timedOut(message) })
  }

  private graceOf(job: JobSnapshot): number {
    return this.handlers.get(job.type)?.cancelTimeoutMs ?? DEFAULT_CANCEL_TIMEOUT_MS
  }

  private async scheduleRetry(job: JobSnapshot, failures: number, error: JobError): Promise<void> {
    const { id: jobId, type, queue } = job
    const scheduledAt = Date.now() + computeBackoff(policyOf(this.handlers.get(type)), failures)
    let delayed: JobSnapshot | null
    try {
      const db = application.get('DbService').getDb()
      delayed = jobService.setDelayedRetryTx(db, jobId, failures, scheduledAt, error)
    } catch (err) {
      logger.error('scheduleRetry: persist failed — degrading to finalizeJob(failed)', {
        jobId,
        nextAttempt: failures,
        err,
      })
      const message = `Retry persist failed: ${getErrorMessage(err)}; original: ${error.message}`
      await this.queues.end({ job, status: 'failed', error: threw(message) })
      return
    }
    if (!delayed) return // It has been ended by force meanwhile.
    this.publish(delayed)
    this.wakeAt(`retry:${jobId}:${failures}`, delayed)
    logger.info('Retry scheduled', { jobId, nextAttempt: failures, scheduledAt, queue })
    this.queues.dispatchFreed(queue)
  }

  // ---- the end of a job -------------------------------------------------------------------------------

  onEnd(job: JobSnapshot): void {
    const { id, type } = job
    this.publish(job)
    this.waiters.get(id)?.resolve(job)
    this.waiters.delete(id)
    const handler = this.handlers.get(type)
    if (handler?.onSettled) this.settling.set(id, this.settle(handler, job))
  }

  private async settle(handler: JobHandler, { id: jobId, ...job }: JobSnapshot): Promise<void> {
    const { type, scheduleId, parentId, status, input, output, error, attempt, metadata } = job
    try {
      const event = { jobId, type, scheduleId, parentId, status, input, output, error, attempt, metadata }
      await handler.onSettled?.(event)
    } catch (error) {
      logger.warn('handler.onSettled threw — ignoring', { jobId, err: getErrorMessage(error) })
    } finally {
      this.settling.delete(jobId)
    }
  }

  /** Windows look here first. */
  private publish(job: JobSnapshot): void {
    const cache = application.get('CacheService')
    const hasEnded = isTerminalJobStatus(job.status)
    cache.setShared(`jobs.state.${job.id}`, job, hasEnded ? KEEP_STATE_MS : undefined)
    const progress = hasEnded && cache.getShared(progressKey(job.id))
    if (progress) cache.setShared(progressKey(job.id), progress, KEEP_STATE_MS)
  }

  // ---- cancelling -------------------------------------------------------------------------------------

  async cancel(jobId: string, reason?: string): Promise<CancelResult> {
    assertReason(reason)
    await shareThread() // Some cancel thousands at once.
    jobService.setCancelRequestedTx(application.get('DbService').getDb(), jobId)
    const message = reason ?? 'Cancelled by user'
    const run = this.runs.get(jobId)
    if (!run) {
      const job = jobService.getById(jobId)
      const isWaiting = job?.status === 'pending' || job?.status === 'delayed'
      const isCancelled =
        isWaiting && (await this.queues.end({ job, status: 'cancelled', error: cancelled(message) }))
      return { outcome: isCancelled ? 'cancelled' : 'not-cancellable' }
    }
    abortForCancel(run, message, reason)
    const graceMs = this.graceOf(run.job)
    if (await endsWithin(run.ended, graceMs)) return { outcome: 'cancelled' }
    logger.warn('cancel timed out — forcing terminal state', { jobId, graceMs })
    const forced = `Cancel timed out after ${graceMs}ms${reason ? ` (reason: ${reason})` : ''}`
    await this.queues.end({ job: run.job, status: 'cancelled', error: cancelled(forced) })
    return { outcome: 'timed-out' }
  }

  cancelMany(filter: { queue?: string; type?: string }, reason?: string) {
    if (filter.queue === undefined && filter.type === undefined) {
      throw new Error('cancelMany: filter must specify queue or type (empty filter rejected)')
    }
    assertReason(reason)
    const message = reason ?? 'Cancelled by cancelMany'
    const { runningIds, cancelledIds, transitioned } = application
      .get('DbService')
      .withWriteTx((tx) => jobService.cancelManyTx(tx, filter, cancelled(message)))
    const runs = runningIds.flatMap((id) => this.runs.get(id) ?? [])
    for (const run of runs) abortForCancel(run, message, reason)
    void this.announceCancelled(cancelledIds)
    return { aborted: runs.length, transitioned }
  }

  private async announceCancelled(ids: string[]): Promise<void> {
    for (const id of ids) {
      await shareThread()
      const job = jobService.getById(id)
      if (job) this.onEnd(job)
    }
  }

  // ---- the end of the program and its next start ------------------------------------------------------

  /** Everything at work, by job: the runs and what follows them. */
  getInFlight(): Map<string, Promise<void>> {
    const runs = [...this.runs].map(([id, run]) => [id, run.ended.then(() => this.settling.get(id))] as const)
    return new Map([...this.settling, ...runs])
  }

  abortAll(reason: string): void {
    for (const { controller } of this.runs.values()) controller.abort(new Error(reason))
  }

  /** Runs that have not ended in time are interrupted by the end of the process. */
  abandonRuns(): void {
    for (const { job } of this.runs.values()) this.leaveToNextStart(job)
    this.runs.clear()
    this.settling.clear()
    this.waiters.clear()
  }

  /** Where the next start runs a job again, a quit costs it none of its runs. */
  private leaveToNextStart(job: JobSnapshot): void {
    const { recovery = 'abandon' } = this.handlers.get(job.type) ?? {}
    if (recovery === 'abandon') return
    try {
      jobService.setPendingTx(application.get('DbService').getDb(), job.id, job.attempt)
    } catch (err) {
      logger.warn('An interrupted job keeps its state', { jobId: job.id, err })
    }
  }

  /** Settles what an earlier process has left. */
  async runStartupRecovery(): Promise<void> {
    this.hasBegunRecovery = true
    const active = new Set(jobService.getDistinctActiveQueues().map(({ type }) => type))
    const isSingleton = (type: string) => this.handlers.get(type)?.recovery === 'singleton'
    const types = [...active].filter((type) => isSingleton(type) || !this.handlers.has(type))
    const counts = { pending: 0, failed: 0, cancelled: 0 }
    const met = new Set<string>()
    const ends: Promise<boolean>[] = []
    for (const job of jobService.listLeftovers(types)) {
      const isSurplus = isSingleton(job.type) && met.has(job.type)
      met.add(job.type)
      const settlement = this.runs.has(job.id)
        ? null
        : settleLeftover(job, this.handlers.get(job.type), isSurplus)
      if (!settlement) continue
      counts[settlement.status] += 1
      if (settlement.status === 'pending') {
        jobService.setPendingTx(application.get('DbService').getDb(), job.id, settlement.attempt)
      } else {
        ends.push(this.queues.end({ job, ...settlement }))
      }
    }
    await Promise.all(ends)
    logger.info('Startup recovery complete', counts)
  }

  /** Queues live in memory alone; what waits in the store needs its own again. */
  resurrectQueues(): void {
    const pairs = jobService.getDistinctActiveQueues()
    for (const { queue, type } of pairs) {
      const handler = this.handlers.get(type)
      if (handler) this.queues.ensure(queue, handler.defaultConcurrency)
      else logger.warn('Orphan (queue, type) survived recovery — skipping ensureQueue', { queue, type })
    }
    if (pairs.length > 0) logger.info('Resurrected queues from non-terminal jobs', { count: pairs.length })
  }
}

const policyOf = (handler?: JobHandler): RetryPolicy => ({
  ...DEFAULT_RETRY_POLICY,
  ...handler?.defaultRetryPolicy,
})

const isCount = (value: number) => Number.isInteger(value) && value >= 1

const progressKey = (jobId: string) => `${JOB_PROGRESS_KEY_PREFIX}${jobId}` as const

function assertReason(reason = ''): void {
  if (reason.length <= MAX_CANCEL_REASON_CHARS) return
  const message = `Cancel reason exceeds ${MAX_CANCEL_REASON_CHARS} characters`
  throw new JobManagerError('CANCEL_REASON_TOO_LONG', message, { length: reason.length })
}

function abortForCancel(run: Run, message: string, reason?: string): void {
  run.cancelMessage ??= message
  run.controller.abort(new Error(reason ? `Job cancelled: ${reason}` : 'Job cancelled'))
}
