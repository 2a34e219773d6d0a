import type { Trigger } from '@shared/data/job'
import { describe, expect, it } from 'vitest'

import {
  changeKind,
  getNextRun,
  keepHiddenFields,
  neverComes,
  type Schedule,
  scheduleToTrigger,
  triggerToSchedule,
} from './schedule'

describe('a cron expression', () => {
  it.each([
    ['30 9 * * *', 'daily', '09:30'],
    ['0 9 * * 1-5', 'weekdays', '09:00'],
    ['15 8 * * 3', 'weekly', '08:15'],
    ['0 * * * *', 'hourly', ''],
    ...['0 9 * * 7', '0 24 * * *', '60 9 * * *', '0 0 9 * * *', '*/5 * * * *', '0 9 1 * *'].map(
      (expr) => [expr, 'cron', expr] as const,
    ),
  ])('%s reads as %s %s, and is written as it was', (expr, kind, value) => {
    const schedule = triggerToSchedule({ kind: 'cron', expr })
    expect(schedule).toMatchObject({ kind, value })
    expect(scheduleToTrigger(schedule)).toEqual({ kind: 'cron', expr })
  })
})

it.each<[Schedule['kind'], string]>([
  ['interval', '1.5'],
  ['interval', '0'],
  ['once', 'soon'],
  ['cron', ' '],
  ['daily', '25:00'],
])('refuses %s "%s"', (kind, value) => {
  expect(scheduleToTrigger({ kind, value, weekday: '1' })).toBeUndefined()
})

it.each([
  ['0 9 * * 1-5', false],
  [' */5 * * * * ', false],
  ['61 9 * *', true],
  ['0 9 30 2 *', true],
])('knows whether the time "%s" never comes: %s', (value, isNever) => {
  expect(neverComes({ kind: 'cron', value, weekday: '1' })).toBe(isNever)
})

it('keeps the time when the days change, and the zone when the time does', () => {
  const daily: Schedule = { kind: 'daily', value: '14:45', weekday: '1' }
  expect(changeKind(daily, 'weekly').value).toBe('14:45')
  expect(changeKind({ ...daily, kind: 'interval', value: '5' }, 'daily').value).toBe('09:00')
  const old = { kind: 'cron', expr: '0 9 * * *', timezone: 'Asia/Tokyo' } as const
  expect(keepHiddenFields({ kind: 'cron', expr: '0 10 * * *' }, old)).toEqual({ ...old, expr: '0 10 * * *' })
})

it.each<[string, Trigger, lastRun: string | undefined, next: string | undefined]>([
  [
    'a new task',
    { kind: 'cron', expr: '0 15 * * 1', timezone: 'UTC' },
    undefined,
    '2026-03-09T15:00:00.000Z',
  ],
  ['an interval', { kind: 'interval', ms: 3_600_000 }, '2026-03-03T11:30:00Z', '2026-03-03T12:30:00.000Z'],
  ['an interval that never ran', { kind: 'interval', ms: 86_400_000 }, undefined, '2026-03-04T08:00:00.000Z'],
  ['a single run', { kind: 'once', at: Date.parse('2026-04-01') }, undefined, undefined],
  ['no expression', { kind: 'cron', expr: 'often' }, undefined, undefined],
])('knows the next run of %s', (_what, trigger, lastRun, next) => {
  const task = { trigger, lastRun, createdAt: '2026-03-03T08:00:00Z' }
  expect(getNextRun(task, Date.parse('2026-03-03T12:00:00Z'))).toBe(next)
})
