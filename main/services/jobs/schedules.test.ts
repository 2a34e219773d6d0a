import { JOB_ERROR_CODES, type JobScheduleSnapshot, type Trigger } from '@shared/data/job'
import { testJobs } from '@tests/support/testJobs'
import { beforeEach, describe, expect, it, vi } from 'vitest'

import { jobScheduleService } from '../../data/job/JobScheduleService'
import { jobService } from '../../data/job/JobService'
import { computeCatchUpAction } from './catchUp'
import type { JobHandler } from './jobHandler'
import type { JobScheduleInput } from './JobSchedules'

const MINUTE = 60_000
const HOUR = 60 * MINUTE

/** The input of every job that ran, with its time. */
let log: string[]
const onMissed = vi.fn()
let test: Awaited<ReturnType<typeof testJobs>>
beforeEach(async () => {
  log = []
  onMissed.mockClear()
  const execute: JobHandler['execute'] = ({ input }) =>
    log.push(`${String(input)} ${new Date().toISOString().slice(11, 16)}`)
  test = await testJobs({ task: { execute, onMissed } })
  await test.pass(MINUTE)
})

const schedule = (trigger: Trigger, more: Partial<JobScheduleInput> = {}) =>
  test.jobs.registerJobSchedule({
    type: 'task',
    name: 'tidy up',
    trigger,
    jobInputTemplate: 'ran at',
    catchUpPolicy: { kind: 'skip-missed' },
    ...more,
  }).id

describe('a schedule', () => {
  it('counts its interval from the last run, however often the program is closed', async () => {
    schedule({ kind: 'interval', ms: 24 * HOUR })
    await test.pass(8 * HOUR)
    await test.comeBackAfter(8 * HOUR)
    expect(log).toEqual([])
    await test.comeBackAfter(9 * HOUR)
    expect(log).toEqual(['ran at 13:01'])
    await test.comeBackAfter(2 * HOUR)
    expect(log).toHaveLength(1)
  })

  it('goes on with its interval after the clock was set back', async () => {
    schedule({ kind: 'interval', ms: 24 * HOUR })
    await test.comeBackAfter(1000 * HOUR)
    await test.comeBackAfter(-2 * HOUR)
    expect(log).toHaveLength(1)
    await test.comeBackAfter(-988 * HOUR)
    await test.pass(8 * HOUR)
    await test.comeBackAfter(8 * HOUR)
    expect(log).toHaveLength(2)
  })

  it('runs once for a moment that has passed meanwhile', async () => {
    schedule({ kind: 'once', at: Date.now() + HOUR })
    await test.comeBackAfter(3 * HOUR)
    await test.comeBackAfter(HOUR)
    expect(log).toEqual(['ran at 15:01'])
  })

  it('runs on request besides its only time, and counts its next interval from there', async () => {
    const id = schedule({ kind: 'once', at: Date.now() + HOUR }, { name: 'once', jobInputTemplate: 'once' })
    const often = schedule({ kind: 'interval', ms: HOUR })
    await test.pass(30 * MINUTE)
    for (const each of [id, often]) await test.jobs.triggerJobScheduleNowById(each)
    await test.pass(HOUR)
    expect(log).toEqual(['once 12:31', 'ran at 12:31', 'once 13:01', 'ran at 13:31'])
  })

  it('does not run again while its last run is still at work', async () => {
    const slow = Promise.withResolvers<void>()
    const execute = vi.fn(() => slow.promise)
    test.jobs.registerHandler('slow', { execute, defaultConcurrency: 4 })
    schedule({ kind: 'interval', ms: MINUTE }, { type: 'slow' })
    await test.pass(5 * MINUTE)
    expect(jobService.list()).toHaveLength(1)
    slow.resolve()
    await test.pass(MINUTE)
    expect(execute).toHaveBeenCalledTimes(2)
  })

  it('ends after its limit, however often the program is closed, and counts anew with a new trigger', async () => {
    const id = schedule({ kind: 'cron', expr: '0 * * * *', limit: 2 })
    await test.pass(HOUR)
    await test.comeBackAfter(HOUR)
    await test.pass(3 * HOUR)
    await test.comeBackAfter(0)
    await test.pass(3 * HOUR)
    expect(log).toHaveLength(2)
    test.app
      .get('DbService')
      .withWriteTx((tx) =>
        test.jobs.updateJobScheduleTx(tx, id, { trigger: { kind: 'cron', expr: '0 * * * *', limit: 1 } }),
      )
    await test.comeBackAfter(0)
    await test.pass(3 * HOUR)
    expect(log).toHaveLength(3)
  })

  it('never runs by itself when its trigger can not be read', async () => {
    const id = schedule({ kind: 'once', at: Date.now() + HOUR })
    const { $client } = test.app.get('DbService').getDb()
    $client
      .prepare('update job_schedule set "trigger" = ?, catch_up_policy = ?')
      .run('{"kind":"weekly"}', '{}')
    expect(jobScheduleService.getById(id)).toMatchObject({
      trigger: { kind: 'once', at: 0 },
      catchUpPolicy: { kind: 'skip-missed' },
    })
    await test.comeBackAfter(HOUR)
    expect(log).toEqual([])
    expect(await test.jobs.triggerJobScheduleNowById(id)).toBe(true)
    await test.pass(0)
    expect(log).toHaveLength(1)
  })

  it('is made up for after the start where its policy says so', async () => {
    const hourly = { kind: 'cron', expr: '0 * * * *', timezone: 'UTC' } as const
    schedule(hourly, { catchUpPolicy: { kind: 'after-startup', minutes: 5 } })
    await test.pass(HOUR)
    expect(log).toEqual(['ran at 13:00'])
    await test.comeBackAfter(90 * MINUTE)
    expect(onMissed).toHaveBeenCalledExactlyOnceWith(
      expect.objectContaining({ missedCount: 1, lastFireAt: Date.parse('2026-03-02T13:00:00Z') }),
    )
    await test.pass(10 * MINUTE)
    expect(log).toEqual(['ran at 13:00', 'ran at 14:36'])
  })

  it('loses what is due again soon when that falls into a pause', async () => {
    schedule({ kind: 'cron', expr: '0 * * * *', timezone: 'UTC' }, { name: 'cron', jobInputTemplate: 'cron' })
    schedule({ kind: 'interval', ms: HOUR }, { name: 'interval', jobInputTemplate: 'interval' })
    const hold = test.jobs.pause()
    await test.pass(90 * MINUTE)
    hold.dispose()
    await test.pass(HOUR)
    expect(log).toEqual(['cron 14:00', 'interval 14:01'])
  })

  it('follows its stored form, and runs on request also when it is switched off', async () => {
    const id = schedule({ kind: 'interval', ms: HOUR })
    test.app.get('DbService').withWriteTx((tx) => {
      test.jobs.updateJobScheduleTx(tx, id, {
        trigger: { kind: 'interval', ms: 2 * HOUR },
        jobInputTemplate: 'new',
      })
    })
    test.jobs.syncJobScheduleTimerById(id)
    await test.pass(2 * HOUR)
    expect(log).toEqual(['new 14:01'])

    await test.jobs.pauseJobScheduleById(id)
    await test.pass(3 * HOUR)
    expect(await test.jobs.triggerJobScheduleNowById(id)).toBe(true)
    await test.pass(0)
    expect(log).toEqual(['new 14:01', 'new 17:01'])

    test.jobs.resumeJobScheduleById(id)
    await test.pass(2 * HOUR)
    expect(log[2]).toBe('new 19:01')

    expect(await test.jobs.unregisterJobScheduleById(id)).toBe(true)
    await test.pass(3 * HOUR)
    expect(jobService.list().map((job) => job.scheduleId)).toEqual([null, null, null])
    expect(await test.jobs.unregisterJobScheduleById(id)).toBe(false)
    expect(await test.jobs.triggerJobScheduleNowById(id)).toBe(false)
  })

  it('is found by its name, or as the only one of its type', () => {
    const daily = { kind: 'interval', ms: 24 * HOUR } as const
    const first = schedule(daily, { name: null })
    expect(() => schedule(daily, { name: null })).toThrow(JOB_ERROR_CODES.SCHEDULE_SINGLETON_EXISTS)
    expect(test.jobs.resolveScheduleIdByName('task')).toBe(first)
    const second = schedule(daily)
    expect(() => schedule(daily)).toThrow(JOB_ERROR_CODES.SCHEDULE_NAME_CONFLICT)
    expect(test.jobs.resolveScheduleIdByName('task', 'tidy up')).toBe(second)
    const fails = (name: string | null, code: string) =>
      expect(() => test.jobs.resolveScheduleIdByName('task', name)).toThrow(
        expect.objectContaining({ code, details: expect.objectContaining({ knownNames: ['', 'tidy up'] }) }),
      )
    fails(null, JOB_ERROR_CODES.SCHEDULE_NAME_REQUIRED)
    fails('other', JOB_ERROR_CODES.SCHEDULE_NOT_FOUND_BY_NAME)
  })

  it.each<[string, Partial<JobScheduleInput>]>([
    ['a type without handler', { type: 'other' }],
    ['a name of the system', { name: '__own' }],
    ['a name with line breaks', { name: 'two\nlines' }],
    ['a time that never comes', { trigger: { kind: 'cron', expr: '0 0 30 2 *' } }],
  ])('is refused with %s', (_, fault) => {
    const register = () =>
      test.app.get('DbService').withWriteTx((tx) =>
        test.jobs.registerJobScheduleTx(tx, {
          type: 'task',
          trigger: { kind: 'interval', ms: HOUR },
          jobInputTemplate: null,
          catchUpPolicy: { kind: 'skip-missed' },
          ...fault,
        }),
      )
    expect(register).toThrow()
    expect(jobScheduleService.listAll()).toEqual([])
  })
})

describe('catching up', () => {
  const now = Date.parse('2026-03-02T12:00:00Z')
  const ago = (milliseconds: number) => new Date(now - milliseconds).toISOString()
  const stored = { id: 's', type: 'task', createdAt: ago(HOUR), lastRun: null, nextRun: null }
  const minutely = { kind: 'interval', ms: MINUTE } as const
  const hourly = { kind: 'cron', expr: '0 * * * *' } as const

  it.each<[Trigger, Partial<JobScheduleSnapshot>, { missed: boolean; delay?: number }]>([
    [minutely, { lastRun: ago(10 * MINUTE) }, { missed: true }],
    [
      minutely,
      { lastRun: ago(10 * MINUTE), catchUpPolicy: { kind: 'after-startup', minutes: 5 } },
      { missed: true, delay: 5 * MINUTE },
    ],
    [minutely, { lastRun: ago(MINUTE - 1) }, { missed: false }],
    [minutely, {}, { missed: true }],
    [hourly, {}, { missed: false }],
    [hourly, { nextRun: ago(0) }, { missed: true }],
    [{ kind: 'once', at: now - HOUR }, {}, { missed: false }],
  ])('of %j with %j', (trigger, more, { missed, delay }) => {
    const schedule = {
      ...stored,
      trigger,
      catchUpPolicy: { kind: 'skip-missed' },
      ...more,
    } as JobScheduleSnapshot
    const action = computeCatchUpAction(schedule, { execute: () => {}, onMissed }, now)
    expect(action).toMatchObject({ shouldEnqueue: delay !== undefined, enqueueDelayMs: delay ?? 0 })
    expect(action.missEvent !== null).toBe(missed)
  })
})
