import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { Trigger } from '@shared/data/job'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { Cron } from 'croner'

/** When a trigger fires; null: not any more. Times are milliseconds since the epoch. */
export interface FireTimes {
  first(now: number): number | null
  after(fire: number): number | null
}

export function fireTimesOf(trigger: Trigger): FireTimes {
  switch (trigger.kind) {
    case 'once':
      return { first: () => trigger.at, after: () => null }
    case 'interval':
      return { first: (now) => (trigger.anchor ?? now) + trigger.ms, after: (fire) => fire + trigger.ms }
    case 'cron': {
      const cron = new Cron(trigger.expr, { mode: '5-part', timezone: trigger.timezone })
      const after = (time: number) => cron.nextRun(new Date(time))?.getTime() ?? null
      return { first: after, after }
    }
  }
}

const MIN_INTERVAL_MS = 1000

/** Refuses what could never fire, or would fire without a pause. */
export function assertValidTrigger(trigger: Trigger): void {
  const reason = findFault(trigger)
  if (reason) throw DataApiErrorFactory.validation({ trigger: [reason] }, reason)
}

function findFault(trigger: Trigger): string | undefined {
  switch (trigger.kind) {
    case 'once':
      return Number.isFinite(trigger.at) && trigger.at > 0 ? undefined : 'A single run needs a time'
    case 'interval':
      if (Number.isInteger(trigger.ms) && trigger.ms >= MIN_INTERVAL_MS) return undefined
      return `An interval must be a whole number of at least ${MIN_INTERVAL_MS} ms`
    case 'cron':
      try {
        if (fireTimesOf(trigger).first(Date.now()) !== null) return undefined
        return `The time "${trigger.expr}" never comes`
      } catch (error) {
        const reason = getErrorMessage(error)
        // The library tells how it reads them, which helps nobody to write one.
        return reason.startsWith('CronPattern')
          ? `"${trigger.expr}" is not a cron expression, such as "0 9 * * 1-5" for weekdays at nine`
          : reason
      }
  }
}
