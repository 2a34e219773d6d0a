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

/** Whether the schedule was due while the program was not running. */
export function isScheduleOverdue(
  { trigger, nextRun, createdAt }: JobScheduleSnapshot,
  lastRunMs: number | null,
  nowMs: number,
): boolean {
  switch (trigger.kind) {
    case 'cron':
      return nextRun !== null && Date.parse(nextRun) <= nowMs
    case 'interval':
      return (lastRunMs ?? Date.parse(createdAt)) + trigger.ms <= nowMs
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
  const lastFireAt = schedule.lastRun === null ? null : Date.parse(schedule.lastRun)
  const nothing = { scheduleId, type, shouldEnqueue: false, enqueueDelayMs: 0, missEvent: null }
  if (!isScheduleOverdue(schedule, lastFireAt, nowMs)) return nothing
  const missEvent = handler.onMissed ? { scheduleId, type, missedCount: 1 as const, lastFireAt } : null
  if (policy.kind === 'skip-missed') {
    logger.debug('Catch-up: skip-missed', { scheduleId, type })
    return { ...nothing, missEvent }
  }
  const delayMs = policy.minutes * 60_000
  logger.debug('Catch-up: after-startup', { scheduleId, type, delayMs })
  return { scheduleId, type, shouldEnqueue: true, enqueueDelayMs: delayMs, missEvent }
}
