import type { AgentTask } from '@shared/data/agentTask'
import type { Trigger } from '@shared/data/job'
import { Cron } from 'croner'
import type { TFunction } from 'i18next'

import { formatMoment, formatTimeOfDay, withNote } from '@renderer/i18n/formats'

/** How people say when a task runs. Whatever these can't say stays a free cron expression. */
export const SCHEDULE_KINDS = ['hourly', 'daily', 'weekdays', 'weekly', 'interval', 'once', 'cron'] as const
type ScheduleKind = (typeof SCHEDULE_KINDS)[number]

export interface Schedule {
  kind: ScheduleKind
  /** A time such as "09:30", minutes, an instant or a cron expression. */
  value: string
  /** "0", Sunday, to "6". */
  weekday: string
}

const DEFAULT_TIME = '09:00'
const HOURLY = '0 * * * *'
const MINUTE = 60_000

export function parseTime(text: string): { hour: number; minute: number } | undefined {
  const [, hour, minute] = /^(\d{2}):(\d{2})$/.exec(text.trim()) ?? []
  if (hour === undefined || Number(hour) > 23 || Number(minute) > 59) return undefined
  return { hour: Number(hour), minute: Number(minute) }
}

export const formatTime = (hour: number, minute: number): string =>
  [hour, minute].map((part) => String(part).padStart(2, '0')).join(':')

export function triggerToSchedule(trigger: Trigger): Schedule {
  const weekday = '1'
  if (trigger.kind === 'interval') {
    return { kind: 'interval', value: String(Math.max(1, Math.round(trigger.ms / MINUTE))), weekday }
  }
  if (trigger.kind === 'once') return { kind: 'once', value: new Date(trigger.at).toISOString(), weekday }
  const free: Schedule = { kind: 'cron', value: trigger.expr, weekday }
  const fields = trigger.expr.trim().split(/\s+/)
  if (fields.join(' ') === HOURLY) return { kind: 'hourly', value: '', weekday }
  const [minute = '', hour = '', day, month, weekdays = ''] = fields
  const isPlain = fields.length === 5 && day === '*' && month === '*'
  const isTime = [minute, hour].every((field) => /^\d+$/.test(field)) && +minute < 60 && +hour < 24
  if (!isPlain || !isTime) return free
  const value = formatTime(Number(hour), Number(minute))
  if (weekdays === '*') return { kind: 'daily', value, weekday }
  if (weekdays === '1-5') return { kind: 'weekdays', value, weekday }
  return /^[0-6]$/.test(weekdays) ? { kind: 'weekly', value, weekday: weekdays } : free
}

/** Nothing when the schedule isn't complete or makes no sense. */
export function scheduleToTrigger({ kind, value: written, weekday }: Schedule): Trigger | undefined {
  const value = written.trim()
  switch (kind) {
    case 'hourly':
      return { kind: 'cron', expr: HOURLY }
    case 'interval':
      return isWholeMinutes(value) ? { kind: 'interval', ms: Number(value) * MINUTE } : undefined
    case 'once': {
      const at = Date.parse(value)
      return Number.isNaN(at) ? undefined : { kind: 'once', at }
    }
    case 'cron':
      return value ? { kind: 'cron', expr: value } : undefined
    default: {
      const time = parseTime(value)
      if (!time || (kind === 'weekly' && !/^[0-6]$/.test(weekday))) return undefined
      const days = { daily: '*', weekdays: '1-5', weekly: weekday }[kind]
      return { kind: 'cron', expr: `${time.minute} ${time.hour} * * ${days}` }
    }
  }
}

/** A single run can't be planned for the past. */
export const isOver = ({ kind, value }: Schedule): boolean =>
  kind === 'once' && Date.parse(value) <= Date.now()

/** No calendar has such a time: "61 9 * * *", or "0 9 30 2 *". */
export const neverComes = ({ kind, value }: Schedule): boolean =>
  kind === 'cron' && value.trim() !== '' && !getNextTime({ expr: value.trim() }, Date.now())

export const isWholeMinutes = (text: string): boolean => /^\d+$/.test(text.trim()) && Number(text) > 0

export function changeKind({ value, ...schedule }: Schedule, kind: ScheduleKind): Schedule {
  const hasTime = kind === 'daily' || kind === 'weekdays' || kind === 'weekly'
  return { ...schedule, kind, value: hasTime ? (parseTime(value) ? value : DEFAULT_TIME) : '' }
}

/** What the form doesn't show: the time zone above all, in which the hour is meant. */
export function keepHiddenFields(trigger: Trigger, old: Trigger): Trigger {
  if (trigger.kind === 'cron' && old.kind === 'cron') return { ...old, expr: trigger.expr }
  if (trigger.kind === 'interval' && old.kind === 'interval') return { ...old, ms: trigger.ms }
  return trigger
}

/**
 * When a task that repeats runs again. The time that is stored was noted with its last run: it knows nothing of a schedule
 * that was changed since, and a new task has none.
 */
export function getNextRun(
  { trigger, lastRun, createdAt }: Pick<AgentTask, 'trigger' | 'lastRun' | 'createdAt'>,
  now = Date.now(),
): string | undefined {
  if (trigger.kind === 'once') return undefined
  if (trigger.kind === 'interval') {
    const next = (lastRun ? Date.parse(lastRun) : (trigger.anchor ?? Date.parse(createdAt))) + trigger.ms
    return next > now ? new Date(next).toISOString() : undefined
  }
  return getNextTime(trigger, now)
}

function getNextTime(
  { expr, timezone }: { expr: string; timezone?: string },
  now: number,
): string | undefined {
  try {
    return new Cron(expr, { mode: '5-part', timezone }).nextRun(new Date(now))?.toISOString()
  } catch {
    return undefined // It is none. What an earlier version has stored may be, too, and never runs.
  }
}

export function getTriggerSummary(trigger: Trigger, t: TFunction): string {
  const { kind, value, weekday } = triggerToSchedule(trigger)
  const say = () => {
    if (kind === 'cron') return value
    if (kind === 'once') return formatMoment(value)
    const hours = kind === 'interval' ? Number(value) / 60 : 0
    if (hours > 0 && Number.isInteger(hours))
      return t('settings.data.backup.interval_hours', { count: hours })
    const { hour, minute } = parseTime(value) ?? {}
    return t(`agent.tasks.schedule.summary.${kind}`, {
      time: hour !== undefined && formatTimeOfDay(new Date(2000, 0, 1, hour, minute)),
      count: Number(value),
      weekday: t(`agent.tasks.schedule.weekday.${weekday}`),
    })
  }
  return trigger.kind === 'cron' && trigger.timezone ? withNote(say(), trigger.timezone) : say()
}
