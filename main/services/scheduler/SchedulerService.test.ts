import type { Trigger } from '@shared/data/job'
import { testApp, type TestApp } from '@tests/support/testApp'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'

import { SchedulerService } from './SchedulerService'
import { assertValidTrigger } from './trigger'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

const services = { SchedulerService }
let app: TestApp<typeof services>
let fired: string[]
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  vi.setSystemTime('2026-03-02T12:00:00Z')
  fired = []
  app = await testApp({ services })
})
afterEach(async () => {
  await app.stop()
  vi.useRealTimers()
})

const scheduler = () => app.get('SchedulerService')
/** Writes down when it fires. */
const schedule = (trigger: Trigger, id = 'test') =>
  scheduler().registerSchedule(id, trigger, () => fired.push(new Date().toISOString()))
const everyMorning = { kind: 'cron', expr: '30 2 * * *', timezone: 'Europe/Berlin' } as const

describe('fire times', () => {
  it('keeps a moment that is further away than a timer reaches, and makes up for one that has passed', () => {
    schedule({ kind: 'once', at: Date.now() + 40 * DAY }, 'far')
    schedule({ kind: 'once', at: Date.now() - MINUTE }, 'passed')
    vi.advanceTimersByTime(40 * DAY - 1)
    expect(fired).toEqual(['2026-03-02T12:00:00.000Z'])
    vi.advanceTimersByTime(1)
    expect(fired[1]).toBe('2026-04-11T12:00:00.000Z')
  })

  it('counts intervals from their anchor first, then from the last fire', async () => {
    schedule({ kind: 'interval', ms: HOUR, anchor: Date.now() - 20 * MINUTE })
    await vi.advanceTimersByTimeAsync(2 * HOUR)
    expect(fired).toEqual(['2026-03-02T12:40:00.000Z', '2026-03-02T13:40:00.000Z'])
  })

  it.each([
    // 2:30 does not exist on the day on which summer time begins, and comes twice when it ends.
    ['2026-03-27T12:00:00Z', ['2026-03-28T01:30', '2026-03-29T01:00', '2026-03-30T00:30']],
    ['2026-10-23T12:00:00Z', ['2026-10-24T00:30', '2026-10-25T00:30', '2026-10-26T01:30']],
  ])('fires once a day when the clocks change after %s', async (start, expected) => {
    vi.setSystemTime(start)
    schedule(everyMorning)
    await vi.advanceTimersByTimeAsync(3 * DAY)
    expect(fired).toEqual(expected.map((time) => `${time}:00.000Z`))
  })

  it('fires once, late, for what was due while the computer slept', async () => {
    schedule({ kind: 'cron', expr: '0 * * * *', timezone: 'UTC' })
    vi.setSystemTime('2026-03-02T20:15:00Z')
    await vi.advanceTimersByTimeAsync(MINUTE)
    expect(fired).toHaveLength(1)
    expect(scheduler().getNextRun('test')).toEqual(new Date('2026-03-02T21:00:00Z'))
  })

  it('comes earlier when the clock goes back', async () => {
    schedule({ kind: 'cron', expr: '0 * * * *', timezone: 'UTC' })
    vi.setSystemTime('2026-03-02T08:30:00Z')
    await vi.advanceTimersByTimeAsync(MINUTE)
    expect(scheduler().getNextRun('test')).toEqual(new Date('2026-03-02T09:00:00Z'))
  })

  it('ends after the limit of a cron trigger', async () => {
    schedule({ kind: 'cron', expr: '* * * * *', limit: 2 })
    await vi.advanceTimersByTimeAsync(HOUR)
    expect(fired).toHaveLength(2)
    expect(scheduler().getNextRun('test')).toBeNull()
  })
})

describe('registrations', () => {
  it('replaces a timer under the same id, also from inside its callback', async () => {
    const again = (): void => {
      fired.push('fired')
      if (fired.length < 3) {
        scheduler().registerSchedule('check', { kind: 'once', at: Date.now() + MINUTE }, again)
      }
    }
    const first = scheduler().registerSchedule('check', { kind: 'once', at: Date.now() + MINUTE }, again)
    scheduler().registerSchedule('check', { kind: 'once', at: Date.now() + MINUTE }, again)
    first.dispose() // Does not touch its successor.
    await vi.advanceTimersByTimeAsync(HOUR)
    expect(fired).toHaveLength(3)
  })

  it('loses what was due during a pause', async () => {
    schedule({ kind: 'cron', expr: '0 * * * *' }, 'hourly')
    schedule({ kind: 'once', at: Date.now() + HOUR }, 'once')
    for (const id of ['hourly', 'once']) scheduler().pause(id)
    await vi.advanceTimersByTimeAsync(2.5 * HOUR)
    for (const id of ['hourly', 'once']) scheduler().resume(id)
    expect(fired).toEqual([])
    await vi.advanceTimersByTimeAsync(0.5 * HOUR)
    expect(fired).toEqual(['2026-03-02T15:00:00.000Z'])
  })

  it('fires early on request, which uses up a single moment', async () => {
    schedule({ kind: 'once', at: Date.now() + HOUR })
    expect(await scheduler().triggerNow('test')).toBe(true)
    expect(await scheduler().triggerNow('test')).toBe(false)
    await vi.advanceTimersByTimeAsync(2 * HOUR)
    expect(fired).toHaveLength(1)
  })

  it('goes on after a failure, and skips a fire while the last one is still at work', async () => {
    const work = Promise.withResolvers<void>()
    let calls = 0
    scheduler().registerSchedule('slow', { kind: 'interval', ms: MINUTE }, () => {
      calls += 1
      return work.promise
    })
    await vi.advanceTimersByTimeAsync(3 * MINUTE)
    expect(calls).toBe(1)
    work.reject(new Error('no network'))
    await vi.advanceTimersByTimeAsync(MINUTE)
    expect(calls).toBe(2)
  })
})

it.each([
  { kind: 'cron', expr: '0 0 9 * * *' },
  { kind: 'cron', expr: '0 0 30 2 *' },
  { kind: 'cron', expr: '0 9 * * *', timezone: 'Mars/Base' },
  { kind: 'interval', ms: 999 },
  { kind: 'once', at: Number.NaN },
  { kind: 'once', at: 0 },
] satisfies Trigger[])('refuses $kind $expr$ms$at$timezone', (trigger) => {
  expect(() => assertValidTrigger(trigger)).toThrow()
})
