import type { Trigger } from '@shared/data/job'

import { readText } from '../../data/migration/legacyValues'
import { assertValidTrigger } from '../../services/scheduler/trigger'

type Row = Record<string, unknown>

/** When a task runs; nothing when nobody can tell. */
export function buildTriggerFromV1({ schedule_type: type, schedule_value: given }: Row): Trigger | undefined {
  const value = typeof given === 'number' ? String(given) : (readText(given)?.trim() ?? '')
  const minutes = parseInt(value, 10)
  const triggers: Partial<Record<string, Trigger>> = {
    cron: { kind: 'cron', expr: value },
    interval: { kind: 'interval', ms: (minutes > 0 ? minutes : HOUR) * 60_000 },
    once: { kind: 'once', at: Date.parse(value) },
  }
  const trigger = triggers[String(type)]
  try {
    if (trigger) assertValidTrigger(trigger)
    return trigger
  } catch {
    return undefined // It could never run, and today's program refuses it.
  }
}

const HOUR = 60

const MAX_NAME = 200

/** Today's tasks are told apart by their names, and those that begin with two underscores are the program's own. */
export function nameTask({ id, name }: Row, taken: ReadonlySet<string>): string {
  const wanted = (readText(name)?.trim() ?? '').slice(0, MAX_NAME)
  // oxlint-disable-next-line no-control-regex
  if (wanted && !wanted.startsWith('__') && !/[\0\t\n\r]/.test(wanted) && !taken.has(wanted)) return wanted
  const other = `task_${String(id)}`.slice(0, MAX_NAME)
  for (let count = 0; ; count += 1) {
    const free = count === 0 ? other : `${other}_${count}`.slice(-MAX_NAME)
    if (!taken.has(free)) return free
  }
}
