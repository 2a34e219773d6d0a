import type { JobScheduleSnapshot, JobSnapshot } from '@shared/data/job'
import { endsWithin } from '@shared/utils/endsWithin'

import { application, SHUTDOWN_TIMEOUT_MS } from '../../core/application'
import {
  BaseService,
  DependsOn,
  type Disposable,
  Injectable,
  type LifecycleEventPayload,
  LifecycleEvents,
  LifecycleManager,
  toDisposable,
} from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import type { Tx } from '../../data/db/DbService'
import { jobScheduleService, type JobSchedulePatch } from '../../data/job/JobScheduleService'
import { type JobFilter, jobService } from '../../data/job/JobService'
import { keepAwake } from '../power/keepAwake'
import type { CancelResult, EnqueueOptions, JobHandle, JobHandler } from './jobHandler'
import type { JobGate } from './JobQueues'
import { JobRunner } from './JobRunner'
import { type JobScheduleInput, JobSchedules } from './JobSchedules'
import { shareThread } from '../../core/shareThread'

const logger = loggerService.withContext('JobManager')

/** Leaves the first moments after a start to the windows. */
const JOB_MANAGER_STARTUP_DELAY_MS = 5000
const DELAYED_PROMOTION_INTERVAL_MS = 30_000
const GC_INTERVAL_MS = 60 * 60_000
const GC_TERMINAL_TTL_MS = 30 * 24 * 60 * 60_000
const GC_KEEP_PER_TYPE = 1000
/** Jobs deleted in one step. */
const GC_SLICE = 500

interface DrainResult {
  /** Jobs that are still at work. */
  stragglerIds: string[]
  startupRecoveryPending: boolean
}

/**
 * Long work that survives a crash. A service registers a handler for each type of its jobs and enqueues them;
 * schedules create jobs by themselves. How jobs end is told in README.md.
 */
@Injectable('JobManager')
@DependsOn(['DbService', 'CacheService', 'SchedulerService'])
export class JobManager extends BaseService implements JobGate {
  private readonly runner = new JobRunner(this)
  private readonly schedules = new JobSchedules(this, this.runner)
  private readonly pauseHolds = new Set<symbol>()
  /** Resolves with the last hold. */
  private released = Promise.withResolvers<void>()
  private recoveryFlowInFlight = false
  private recoveryStep: Promise<void> | undefined
  /** A start that a pause has held up is finished first, then comes the work that was held back. */
  private releaseBarrierHeld = false
  isShuttingDown = false

  // ---- jobs -------------------------------------------------------------------------------------------

  /** In `onInit`, so that the start finds a handler for the jobs that an earlier process has left. */
  registerHandler<Input>(type: string, handler: JobHandler<Input>): void {
    this.runner.registerHandler(type, handler)
  }

  enqueue(type: string, input?: unknown, options?: EnqueueOptions): JobHandle {
    return this.runner.enqueue(type, input, options)
  }

  /** Nothing starts and nobody hears of the job before the transaction has committed. */
  enqueueTx(tx: Tx, type: string, input?: unknown, options?: EnqueueOptions): JobHandle {
    return this.runner.enqueueTx(tx, type, input, options)
  }

  list(filter?: JobFilter): JobSnapshot[] {
    return jobService.list(filter)
  }

  cancel(jobId: string, reason?: string): Promise<CancelResult> {
    return this.runner.cancel(jobId, reason)
  }

  /** Does not wait for running jobs to end. */
  cancelMany(filter: { queue?: string; type?: string }, reason?: string) {
    return this.runner.cancelMany(filter, reason)
  }

  // ---- schedules --------------------------------------------------------------------------------------

  registerJobSchedule(schedule: JobScheduleInput): { id: string } {
    return this.schedules.register(schedule)
  }

  /** Call `syncJobScheduleTimerById` once the transaction has committed. */
  registerJobScheduleTx(tx: Tx, schedule: JobScheduleInput): { id: string } {
    return this.schedules.registerTx(tx, schedule)
  }

  /** With a new trigger: call `syncJobScheduleTimerById` once the transaction has committed. */
  updateJobScheduleTx(tx: Tx, id: string, patch: JobSchedulePatch): void {
    this.schedules.updateTx(tx, id, patch)
  }

  syncJobScheduleTimerById(id: string): void {
    this.schedules.sync(id)
  }

  /** False: there is no such schedule. */
  async triggerJobScheduleNowById(id: string): Promise<boolean> {
    return this.schedules.triggerNow(id)
  }

  /** Without a name: the only one of its type. */
  resolveScheduleIdByName(type: string, name?: string | null): string {
    return this.schedules.resolveIdByName(type, name)
  }

  async pauseJobScheduleById(id: string): Promise<void> {
    this.schedules.setEnabled(id, false)
  }

  resumeJobScheduleById(id: string): void {
    this.schedules.setEnabled(id, true)
  }

  /** False: there was no such schedule. */
  async unregisterJobScheduleById(id: string): Promise<boolean> {
    return this.schedules.unregister(id)
  }

  // ---- pauses -----------------------------------------------------------------------------------------

  get isQuiesced(): boolean {
    return this.pauseHolds.size > 0
  }

  /** Jobs can be enqueued, but nothing starts by itself. */
  get isAutonomySuspended(): boolean {
    return this.isQuiesced || this.releaseBarrierHeld
  }

  /** Nothing new starts until every hold is disposed. What runs goes on: see `drainInFlight`. */
  pause(reason?: string): Disposable {
    const hold = Symbol(reason ?? 'jobmanager-pause')
    this.pauseHolds.add(hold)
    if (this.pauseHolds.size === 1) {
      this.released = Promise.withResolvers()
      this.schedules.pauseCronTimers()
    }
    logger.info('JobManager paused', { reason: reason ?? null, holds: this.pauseHolds.size })
    return toDisposable(() => {
      if (!this.pauseHolds.delete(hold)) return
      logger.info('JobManager pause hold released', { reason: reason ?? null, holds: this.pauseHolds.size })
      if (!this.isQuiesced && !this.isShuttingDown) this.release()
    })
  }

  /** Waits for what is at work now, at most so long. */
  async drainInFlight({ timeoutMs }: { timeoutMs: number }): Promise<DrainResult> {
    if (!this.isQuiesced) {
      logger.warn(
        'drainInFlight called without an active pause hold — the verdict is a point-in-time snapshot',
      )
    }
    const jobs = this.runner.getInFlight()
    const step = this.recoveryStep
    if (await endsWithin(Promise.all([...jobs.values(), step]), timeoutMs)) {
      return { stragglerIds: [], startupRecoveryPending: false }
    }
    const unsettled = this.runner.getInFlight()
    const result = {
      stragglerIds: [...jobs.keys()].filter((id) => unsettled.has(id)),
      startupRecoveryPending: step !== undefined && this.recoveryStep === step,
    }
    logger.warn('drainInFlight timed out with unsettled work', { timeoutMs, ...result })
    return result
  }

  private release(): void {
    this.released.resolve()
    if (this.recoveryFlowInFlight) this.releaseBarrierHeld = true
    else this.runPostReleaseKicks()
  }

  /** Makes up for what the pause has held back. */
  private runPostReleaseKicks(): void {
    if (this.isShuttingDown || this.isAutonomySuspended) return
    try {
      const count = this.runner.promoteDelayed()
      if (count > 0) logger.info('Pause release: promoted delayed jobs', { count })
    } catch (error) {
      logger.error('Pause release: promoteDelayedDue failed', error)
    }
    this.runner.queues.dispatchAll()
    this.schedules.release()
  }

  // ---- the start --------------------------------------------------------------------------------------

  /** Each step waits while a pause lasts, and its failure does not keep the others from their work. */
  private async executeStartupRecoveryFlow(): Promise<void> {
    this.recoveryFlowInFlight = true
    await this.recover('Startup recovery failed', () => this.runner.runStartupRecovery())
    await this.recover('Queue resurrection failed', () => this.runner.resurrectQueues())
    let schedules: JobScheduleSnapshot[] = []
    await this.recover('Schedules can not be read', () => (schedules = jobScheduleService.listEnabled()))
    for (const schedule of schedules) {
      await this.recover('Overdue detection failed', () => this.schedules.catchUp(schedule, Date.now()))
    }
    for (const { id } of schedules) await this.recover('armSchedule failed', () => this.schedules.sync(id))
    await this.recover('dispatchAll failed', () => this.runner.queues.dispatchAll())
    this.recoveryFlowInFlight = false
    logger.info('JobManager startup recovery complete', { schedules: schedules.length })
    if (!this.releaseBarrierHeld) return
    this.releaseBarrierHeld = false
    this.runPostReleaseKicks()
  }

  private async recover(failure: string, work: () => unknown): Promise<void> {
    while (this.isQuiesced) {
      logger.info('Startup recovery interrupted by pause — will replay on release')
      await this.released.promise
    }
    if (this.isShuttingDown) return
    this.recoveryStep = (async () => {
      try {
        await work()
      } catch (error) {
        logger.error(failure, error)
      }
    })()
    await this.recoveryStep
    this.recoveryStep = undefined
  }

  // ---- life -------------------------------------------------------------------------------------------

  protected override onInit(): void {
    this.isShuttingDown = false
    this.registerInterval(() => this.runGC(), GC_INTERVAL_MS)
    this.registerInterval(() => this.promoteDelayed(), DELAYED_PROMOTION_INTERVAL_MS)
    this.registerDisposable(keepAwake('jobs', () => this.runner.getInFlight().size > 0))
    // The services that the handlers work with stop before this one, and their jobs must know by then. The end
    // of the program begins with the service that started last.
    const lifecycle = LifecycleManager.getInstance()
    const onStopping = ({ name }: LifecycleEventPayload) => {
      if (application.isQuitting && name === lifecycle.getInitializationOrder().at(-1)) this.beginShutdown()
    }
    lifecycle.on(LifecycleEvents.SERVICE_STOPPING, onStopping)
    this.registerDisposable(() => lifecycle.off(LifecycleEvents.SERVICE_STOPPING, onStopping))
  }

  protected override onAllReady(): void {
    const timer = setTimeout(() => void this.executeStartupRecoveryFlow(), JOB_MANAGER_STARTUP_DELAY_MS)
    this.registerDisposable(() => clearTimeout(timer))
  }

  private beginShutdown(): void {
    if (this.isShuttingDown) return
    this.isShuttingDown = true
    this.schedules.disarmAll()
    this.runner.abortAll('JobManager shutdown')
  }

  protected override async onStop(): Promise<void> {
    this.beginShutdown()
    const inFlight = this.runner.getInFlight()
    // The other half is for the cache, the preferences and the database.
    const timeoutMs = SHUTDOWN_TIMEOUT_MS / 2
    const isSettled = await endsWithin(Promise.all([...inFlight.values(), this.recoveryStep]), timeoutMs)
    if (inFlight.size === 0) logger.info('JobManager.onStop: no in-flight jobs')
    else if (isSettled) logger.info('JobManager.onStop: all in-flight jobs settled')
    else {
      logger.warn('JobManager.onStop timed out — pending jobs will be recovered on next start', {
        inFlight: this.runner.getInFlight().size,
        timeoutMs,
      })
    }
    this.runner.abandonRuns()
  }

  private promoteDelayed(): void {
    if (this.isAutonomySuspended) return
    this.runner.queues.writeMissingEnds()
    const count = this.runner.promoteDelayed()
    if (count > 0) logger.debug('Promoted delayed jobs', { count })
  }

  /** Forgets old jobs that have ended. */
  async runGC(): Promise<void> {
    if (this.isAutonomySuspended) return
    const cutoff = Date.now() - GC_TERMINAL_TTL_MS
    const byTtl = await pruneAll('pruneTerminalOlderThan', () =>
      jobService.pruneTerminalOlderThan(cutoff, GC_SLICE),
    )
    const byCount = await pruneAll('pruneTerminalKeepLatestPerType', () =>
      jobService.pruneTerminalKeepLatestPerType(GC_KEEP_PER_TYPE, GC_SLICE),
    )
    if (byTtl + byCount > 0) logger.info('GC pass', { byTtl, byCount })
  }
}

/** In slices, so that the thread is never taken for long. */
async function pruneAll(name: string, prune: () => number): Promise<number> {
  let total = 0
  try {
    for (let deleted = GC_SLICE; deleted === GC_SLICE; total += deleted) {
      await shareThread()
      deleted = prune()
    }
  } catch (error) {
    logger.error(`GC: ${name} failed`, error)
  }
  return total
}
