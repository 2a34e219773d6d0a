import type { JobScheduleSnapshot } from '@shared/data/job'

import { loggerService } from '../../core/logger'
import type { JobHandler, JobMissedEvent } from './jobHandler'

const logger = loggerService.withContext('JobManager')

interface CatchUpAction {
  scheduleId: string
  type: string
  shouldEnqueue: boolean
  enqueueDelayMs: number
  missEvent: JobMissedEvent | null
}

/**
 * A run that lies ahead by more than an interval was noted by a wrong clock, and nothing counts from it: it would take too
 * long. One that lies ahead by less does count, else the task would run twice whenever the clock is set back by an hour.
 */
export function findLastRun({ lastRun, trigger }: JobScheduleSnapshot, nowMs: number): number | null {
  const time = lastRun === null ? null : Date.parse(lastRun)
  const latest = nowMs + (trigger.kind === 'interval' ? trigger.ms : 0)
  return time !== null && time <= latest ? time : null
}

/** Whether the schedule was due while the program was not running. */
export function isScheduleOverdue(schedule: JobScheduleSnapshot, nowMs: number): boolean {
  const { trigger, nextRun, createdAt } = schedule
  switch (trigger.kind) {
    case 'cron':
      return nextRun !== null && Date.parse(nextRun) <= nowMs
    case 'interval':
      return (findLastRun(schedule, nowMs) ?? Date.parse(createdAt)) + trigger.ms <= nowMs
    case 'once':
      return false // Its timer makes up for it by itself.
  }
}

export function computeCatchUpAction(
  schedule: JobScheduleSnapshot,
  handler: JobHandler,
  nowMs: number,
): CatchUpAction {
  const { id: scheduleId, type, catchUpPolicy: policy } = schedule
  const nothing = { scheduleId, type, shouldEnqueue: false, enqueueDelayMs: 0, missEvent: null }
  if (!isScheduleOverdue(schedule, nowMs)) return nothing
  const lastFireAt = findLastRun(schedule, nowMs)
  const missEvent = handler.onMissed ? { scheduleId, type, missedCount: 1 as const, lastFireAt } : null
  if (policy.kind === 'skip-missed') {
    logger.debug('Catch-up: skip-missed', { scheduleId, type })
    return { ...nothing, missEvent }
  }
  const delayMs = policy.minutes * 60_000
  logger.debug('Catch-up: after-startup', { scheduleId, type, delayMs })
  return { scheduleId, type, shouldEnqueue: true, enqueueDelayMs: delayMs, missEvent }
}
