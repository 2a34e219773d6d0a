import type { JobScheduleSnapshot, Trigger } from '@shared/data/job'
import { getErrorMessage } from '@shared/utils/errorMessage'

import { application } from '../../core/application'
import type { Disposable } from '../../core/lifecycle'
import { loggerService } from '../../core/logger'
import type { Tx } from '../../data/db/DbService'
import {
  type JobSchedulePatch,
  jobScheduleService,
  type NewJobSchedule,
} from '../../data/job/JobScheduleService'
import { assertValidTrigger } from '../scheduler/trigger'
import { computeCatchUpAction, findLastRun, isScheduleOverdue } from './catchUp'
import { JobManagerError } from './jobErrors'
import type { JobGate } from './JobQueues'
import type { JobRunner } from './JobRunner'

const logger = loggerService.withContext('JobManager')

export type JobScheduleInput = Omit<NewJobSchedule, 'name'> & { name?: string | null }

/** Keeps the timers of the stored schedules, which create a job whenever they fire. */
export class JobSchedules {
  private readonly timers = new Map<string, { kind: Trigger['kind']; timer: Disposable }>()
  /** They fire only once, so a fire that fell into a pause is made up for. */
  private readonly suppressedOnceIds = new Set<string>()

  constructor(
    private readonly gate: JobGate,
    private readonly runner: JobRunner,
  ) {}

  register(input: JobScheduleInput): { id: string } {
    const schedule = jobScheduleService.create(this.check(input))
    this.arm(schedule)
    const { id, type, name } = schedule
    logger.info('Schedule registered', { id, type, name })
    return { id }
  }

  registerTx(tx: Tx, input: JobScheduleInput): { id: string } {
    const { id, type } = jobScheduleService.createTx(tx, this.check(input))
    logger.info('Schedule registered (tx) — timer sync deferred to caller', { id, type })
    return { id }
  }

  updateTx(tx: Tx, id: string, patch: JobSchedulePatch): void {
    if (patch.name != null) jobScheduleService.assertValidName(patch.name)
    if (patch.trigger) assertValidTrigger(patch.trigger)
    jobScheduleService.updateTx(tx, id, patch)
  }

  private check({ name = null, ...schedule }: JobScheduleInput): NewJobSchedule {
    const { type, trigger } = schedule
    if (!this.runner.getHandler(type)) {
      throw new JobManagerError('UNKNOWN_TYPE', `No handler for schedule type "${type}"`, { type })
    }
    if (name !== null) jobScheduleService.assertValidName(name)
    assertValidTrigger(trigger)
    return { ...schedule, name }
  }

  setEnabled(id: string, enabled: boolean): void {
    application.get('DbService').withWriteTx((tx) => jobScheduleService.updateTx(tx, id, { enabled }))
    this.sync(id)
  }

  /** Its jobs stay. False: there was no such schedule. */
  unregister(id: string): boolean {
    this.disarm(id)
    return jobScheduleService.delete(id)
  }

  resolveIdByName(type: string, name: string | null = null): string {
    const knownNames = jobScheduleService.listNamesForType(type)
    if (name === null && knownNames.length > 1) {
      const message = `Type "${type}" has multiple schedules — name required`
      throw new JobManagerError('SCHEDULE_NAME_REQUIRED', message, { type, knownNames })
    }
    const found = jobScheduleService.getByTypeAndName(type, name ?? knownNames[0] ?? null)
    if (found) return found.id
    const message = `Schedule not found for type "${type}"`
    throw new JobManagerError('SCHEDULE_NOT_FOUND_BY_NAME', message, { type, name, knownNames })
  }

  // ---- timers -----------------------------------------------------------------------------------------

  /** Brings the timer in line with the stored schedule. */
  sync(id: string): void {
    const schedule = jobScheduleService.getById(id)
    this.disarm(id)
    if (!schedule?.enabled) return
    try {
      this.arm(schedule)
    } catch (err) {
      const message = 'syncJobScheduleTimerById: arm failed — row stays committed, startup recovery re-arms'
      logger.error(message, { id, err })
    }
  }

  private arm(schedule: JobScheduleSnapshot): void {
    const { id, trigger, enabled } = schedule
    if (!enabled) return
    if (jobScheduleService.isSpent(schedule)) {
      logger.debug('Skipping spent schedule', { scheduleId: id })
      return
    }
    const scheduler = application.get('SchedulerService')
    const timer = scheduler.registerSchedule(timerIdOf(id), countOn(schedule), () => this.fire(id, trigger))
    this.timers.set(id, { kind: trigger.kind, timer })
    if (trigger.kind === 'cron' && this.gate.isAutonomySuspended) scheduler.pause(timerIdOf(id))
  }

  private disarm(id: string): void {
    this.timers.get(id)?.timer.dispose()
    this.timers.delete(id)
  }

  disarmAll(): void {
    for (const id of this.timers.keys()) this.disarm(id)
  }

  private fire(id: string, trigger: Trigger): void {
    if (this.gate.isAutonomySuspended) {
      if (trigger.kind === 'once') this.suppressedOnceIds.add(id)
      return
    }
    const schedule = jobScheduleService.getById(id)
    if (!schedule?.enabled) return
    const { type, jobInputTemplate } = schedule
    const now = Date.now()
    try {
      // A run that takes longer than the time between two is not followed by a crowd of others.
      this.runner.enqueue(type, jobInputTemplate, { scheduleId: id, idempotencyKey: timerIdOf(id) })
    } catch (error) {
      logger.error('Schedule fire failed', { scheduleId: id, type, error })
    }
    // A timer that is early by a little must not fire again.
    const firedAt = trigger.kind === 'once' ? Math.max(now, trigger.at) : now
    const scheduler = application.get('SchedulerService')
    const nextRun = scheduler.getNextRun(timerIdOf(id))
    markFired(id, firedAt, nextRun, 'markFired failed — nextRun may be stale')
    if (trigger.kind !== 'cron' || trigger.limit === undefined) return
    jobScheduleService.keepFiresLeft(id, scheduler.getFiresLeft(timerIdOf(id)))
  }

  /**
   * Besides its own times: a single run that is still to come stays so. False: there is no such schedule. One that is
   * disabled runs, too.
   */
  triggerNow(id: string): boolean {
    const schedule = jobScheduleService.getById(id)
    if (!schedule) return false
    this.runner.enqueue(schedule.type, schedule.jobInputTemplate, { scheduleId: id })
    const nextRun = application.get('SchedulerService').getNextRun(timerIdOf(id))
    markFired(id, Date.now(), nextRun, 'markFired failed after manual trigger — lastRun may be stale')
    // The next interval begins with this run, as it does after a restart.
    if (schedule.trigger.kind === 'interval') this.sync(id)
    return true
  }

  // ---- pauses and starts ------------------------------------------------------------------------------

  pauseCronTimers(): void {
    for (const id of this.cronIds()) application.get('SchedulerService').pause(timerIdOf(id))
  }

  /** After a pause: what may fire only once does so now, the others at their next time. */
  release(): void {
    const suppressed = [...this.suppressedOnceIds]
    this.suppressedOnceIds.clear()
    for (const id of suppressed) this.sync(id)
    for (const id of this.cronIds()) application.get('SchedulerService').resume(timerIdOf(id))
  }

  private cronIds(): string[] {
    return [...this.timers].filter(([, { kind }]) => kind === 'cron').map(([id]) => id)
  }

  /** Tells of a run that was missed while the program was not running, and makes up for it by the policy. */
  async catchUp(schedule: JobScheduleSnapshot, nowMs: number): Promise<void> {
    const { id: scheduleId, type, jobInputTemplate } = schedule
    const handler = this.runner.getHandler(type)
    if (!handler) return
    const { missEvent, shouldEnqueue, enqueueDelayMs } = computeCatchUpAction(schedule, handler, nowMs)
    try {
      if (missEvent) await handler.onMissed?.(missEvent)
    } catch (error) {
      logger.warn('handler.onMissed threw — ignoring', { scheduleId, err: getErrorMessage(error) })
    }
    if (!shouldEnqueue) return
    const scheduledAt = nowMs + enqueueDelayMs
    this.runner.enqueue(type, jobInputTemplate, { scheduleId, scheduledAt })
    logger.info('Catch-up enqueued', { scheduleId, type, scheduledAt })
  }
}

const timerIdOf = (scheduleId: string) => `schedule:${scheduleId}`

/**
 * Counted from the start of the program, a daily interval would never end on a computer that is switched off
 * every night, and neither would a limited number of fires.
 */
function countOn(schedule: JobScheduleSnapshot): Trigger {
  const { id, trigger, createdAt, catchUpPolicy } = schedule
  if (trigger.kind === 'cron')
    return { ...trigger, limit: jobScheduleService.getFiresLeft(id) ?? trigger.limit }
  if (trigger.kind !== 'interval') return trigger
  const now = Date.now()
  const isMadeUpFor = catchUpPolicy.kind === 'after-startup' && isScheduleOverdue(schedule, now)
  const begin = findLastRun(schedule, now) ?? trigger.anchor ?? Math.min(Date.parse(createdAt), now)
  return { ...trigger, anchor: isMadeUpFor ? now : begin }
}

function markFired(scheduleId: string, firedAt: number, nextRun: Date | null, warning: string): void {
  try {
    jobScheduleService.markFired(scheduleId, firedAt, nextRun?.getTime() ?? null)
  } catch (error) {
    // The job is on its way all the same.
    logger.warn(warning, { scheduleId, err: getErrorMessage(error) })
  }
}
