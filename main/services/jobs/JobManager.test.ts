import { JOB_ERROR_CODES, type JobSnapshot } from '@shared/data/job'
import { testApp } from '@tests/support/testApp'
import { untilAborted } from '@tests/support/testJobs'
import { setTimeout as delay } from 'node:timers/promises'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'

import type { Disposable } from '../../core/lifecycle'
import { DataApiService } from '../../data/api/DataApiService'
import { CacheService } from '../../data/CacheService'
import { DbService } from '../../data/db/DbService'
import { jobService } from '../../data/job/JobService'
import { SchedulerService } from '../scheduler/SchedulerService'
import type { EnqueueOptions, JobContext, JobHandler } from './jobHandler'
import { JobManager } from './JobManager'

const services = { DbService, CacheService, DataApiService, SchedulerService, JobManager }
let app: Awaited<ReturnType<typeof testApp<typeof services>>>
let jobs: JobManager
/** What the handlers of a test did, in order. */
let log: string[]
beforeEach(async () => {
  log = []
  app = await testApp({ services })
  jobs = app.get('JobManager')
  onTestFinished(() => app.stop())
})

const quickly = { baseDelayMs: 10, maxDelayMs: 10 }
const handle = (handler: JobHandler, type = 'work') => jobs.registerHandler(type, handler)
/** Notes the input of each job. */
const note = ({ input }: JobContext) => log.push(String(input))
const run = (input?: unknown, options?: EnqueueOptions) => jobs.enqueue('work', input, options).finished
const countJobs = () => jobs.list().length

/** Runs until the test lets it go on. */
function gated(more: Partial<JobHandler> = {}) {
  const gate = Promise.withResolvers<void>()
  handle({
    ...more,
    execute: async (context) => {
      note(context)
      await gate.promise
      return 'done'
    },
  })
  return { open: gate.resolve, fail: gate.reject }
}

describe('a run', () => {
  it('is repeated after failures, with what it remembered, until it succeeds', async () => {
    handle({
      defaultRetryPolicy: quickly,
      execute: async ({ metadata, patchMetadata }) => {
        const runs = Number(metadata.runs ?? 0) + 1
        await patchMetadata({ runs })
        if (runs < 3) throw new Error('no network')
        return { runs }
      },
    })
    expect(await run()).toMatchObject({ status: 'completed', attempt: 2, output: { runs: 3 } })
  })

  it('fails for good after the last attempt, and tells its owner once, without the key', async () => {
    const onSettled = vi.fn(() => {
      throw new Error('the owner fails, too')
    })
    const execute = () => Promise.reject(new Error('Refused: Bearer abcdef123456'))
    handle({ defaultRetryPolicy: quickly, execute, onSettled })
    const job = await run('x')
    const error = { code: JOB_ERROR_CODES.HANDLER_THREW, message: 'Refused: Bearer ***', retryable: true }
    expect(job).toMatchObject({ status: 'failed', attempt: 2, error })
    expect(onSettled).toHaveBeenCalledExactlyOnceWith(
      expect.objectContaining({ jobId: job.id, status: 'failed', input: 'x', error }),
    )
    expect(jobService.getById(job.id)).toEqual(job)
  })

  it('leaves its place to others while it waits for the next attempt', async () => {
    // Some seconds after the start, and then now and again, every queue is looked at anyway.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
    onTestFinished(() => void vi.useRealTimers())
    await app.restart()
    jobs = app.get('JobManager')
    handle({
      defaultRetryPolicy: { baseDelayMs: 60_000, maxDelayMs: 60_000 },
      execute: (context) => {
        note(context)
        if (context.input === 'fails') throw new Error('no network')
      },
    })
    void run('fails')
    await run('next')
    expect(log).toEqual(['fails', 'next'])
  })

  it('is aborted when it takes too long, and given up when it does not listen', async () => {
    handle({ defaultTimeoutMs: 20, defaultRetryPolicy: quickly, execute: untilAborted })
    const error = { code: JOB_ERROR_CODES.TIMED_OUT, message: 'Job timed out after 20ms' }
    expect(await run()).toMatchObject({ status: 'failed', attempt: 2, error })

    const stubborn = gated({ cancelTimeoutMs: 20 })
    const given = await run('stubborn', { timeoutMs: 20 })
    expect(given).toMatchObject({ status: 'failed', attempt: 0, error })
    stubborn.open()
    await run('next') // The queue goes on.
    expect(jobService.getById(given.id)).toEqual(given)
  })

  it('fails when its output is no plain data', async () => {
    handle({ execute: () => ({ size: 5n }) })
    expect(await run()).toMatchObject({
      status: 'failed',
      error: { code: JOB_ERROR_CODES.FINALIZE_TX_FAILED },
    })
  })

  it('does not keep its place when the disk is full at its end', async () => {
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
    onTestFinished(() => void vi.useRealTimers())
    await app.restart()
    jobs = app.get('JobManager')
    handle({ execute: note })
    const { $client } = app.get('DbService').getDb()
    $client.exec(`create trigger full before update on job when new.finished_at is not null
      begin select raise(abort, 'database or disk is full'); end`)
    const error = { code: JOB_ERROR_CODES.FINALIZE_TX_FAILED, message: 'database or disk is full' }
    expect(await run('first')).toMatchObject({ status: 'failed', error })
    const next = run('next')
    $client.exec('drop trigger full')
    vi.advanceTimersByTime(30_000)
    expect(await next).toMatchObject({ status: 'completed' })
    expect(jobs.list({ status: ['running'] })).toEqual([])
  })
})

describe('a queue', () => {
  it('runs one job after another, by priority, then by time', async () => {
    handle({
      execute: async (context) => {
        log.push(`+${String(context.input)}`)
        await delay(5)
        log.push(`-${String(context.input)}`)
      },
    })
    const past = Date.now() - 1000
    await Promise.all([
      run('last', { priority: 5, scheduledAt: past }),
      run('second'),
      run('first', { scheduledAt: past }),
      run('urgent', { priority: -1 }),
    ])
    expect(log.join(' ')).toBe('+urgent -urgent +first -first +second -second +last -last')
  })

  it('runs what waits in it after the clock was set back', async () => {
    vi.useFakeTimers({ toFake: ['Date'] })
    onTestFinished(() => void vi.useRealTimers())
    const first = Promise.withResolvers<void>()
    handle({ execute: () => first.promise })
    const both = [run('first'), run('second')]
    vi.setSystemTime(Date.now() - 3_600_000)
    first.resolve()
    expect(await Promise.all(both)).toMatchObject([{ status: 'completed' }, { status: 'completed' }])
  })

  it('shares the places of the program with all others', async () => {
    const places = Promise.withResolvers<void>()
    let running = 0
    let most = 0
    handle({
      execute: async () => {
        most = Math.max(most, (running += 1))
        if (running === 16) places.resolve()
        await places.promise
        running -= 1
      },
    })
    const all = Array.from({ length: 40 }, (_, queue) => run(queue, { queue: `queue ${queue}` }))
    expect(await Promise.all(all)).toHaveLength(40)
    expect(most).toBe(16)
  })

  it('starts a delayed job at its time', async () => {
    vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
    onTestFinished(() => void vi.useRealTimers())
    handle({ execute: () => Date.now() })
    const scheduledAt = Date.now() + 100
    const delayed = jobs.enqueue('work', null, { scheduledAt })
    expect(delayed.snapshot.status).toBe('delayed')
    await vi.advanceTimersByTimeAsync(100)
    expect((await delayed.finished).output).toBe(scheduledAt)
  })
})

describe('enqueueing', () => {
  const enqueueTx = (options?: EnqueueOptions) =>
    app.get('DbService').withWriteTx((tx) => jobs.enqueueTx(tx, 'work', 'x', options))

  it('leaves nothing of a transaction that rolls back', async () => {
    handle({ execute: note })
    const published = vi.fn()
    app.get('CacheService').subscribeShared('jobs.state.${jobId}' as 'jobs.state.', published)
    const write = () =>
      app.get('DbService').withWriteTx((tx) => {
        jobs.enqueueTx(tx, 'work', 'x')
        throw new Error('rolled back')
      })
    expect(write).toThrow('rolled back')
    await delay(20)
    expect({ jobs: countJobs(), log, published: published.mock.calls }).toEqual({
      jobs: 0,
      log: [],
      published: [],
    })

    await enqueueTx().finished
    expect(log).toEqual(['x'])
    expect(published.mock.calls.map(([job]) => (job as JobSnapshot).status)).toEqual([
      'pending',
      'running',
      'completed',
    ])
  })

  it('returns the active job with the same key instead of a second one', async () => {
    const work = gated()
    const options = { idempotencyKey: 'the one' }
    const first = jobs.enqueue('work', 'x', options)
    expect([jobs.enqueue('work', 'x', options).id, enqueueTx(options).id]).toEqual([first.id, first.id])
    work.open()
    await first.finished
    expect(enqueueTx(options).id).not.toBe(first.id)
  })

  it.each<[string, () => unknown, string]>([
    ['an unknown type', () => jobs.enqueue('other'), JOB_ERROR_CODES.UNKNOWN_TYPE],
    ['a large input', () => run('x'.repeat(1024 * 1024)), JOB_ERROR_CODES.PAYLOAD_TOO_LARGE],
    ['no attempts', () => run('x', { maxAttempts: 0 }), JOB_ERROR_CODES.INVALID_MAX_ATTEMPTS],
    ['half a millisecond', () => run('x', { timeoutMs: 0.5 }), JOB_ERROR_CODES.INVALID_TIMEOUT_MS],
  ])('refuses %s', (_, enqueue, code) => {
    handle({ execute: note })
    expect(enqueue).toThrow(expect.objectContaining({ code }))
    expect(countJobs()).toBe(0)
  })

  it('shows windows a job in the data API too', async () => {
    handle({ execute: note })
    const { id } = await run('x')
    const ask = async (jobId: string) => {
      const request = { id: '', method: 'GET', path: `/jobs/${jobId}` } as const
      return app.get('DataApiService').getApiServer().handleRequest(request)
    }
    expect((await ask(id)).data).toEqual(jobService.getById(id))
    expect((await ask('nobody')).error?.code).toBe('NOT_FOUND')
  })
})

describe('cancelling', () => {
  it('ends a waiting job at once and a running one as soon as it listens', async () => {
    const onSettled = vi.fn()
    handle({ execute: untilAborted, onSettled })
    const [running, waiting] = [jobs.enqueue('work'), jobs.enqueue('work')]
    await vi.waitFor(() => expect(jobService.getById(running.id)?.status).toBe('running'))
    const outcomes = [await jobs.cancel(waiting.id), await jobs.cancel(running.id, 'no longer needed')]
    expect(outcomes).toEqual([{ outcome: 'cancelled' }, { outcome: 'cancelled' }])
    const error = { code: JOB_ERROR_CODES.CANCELLED, message: 'Cancelled by user', retryable: false }
    expect(await waiting.finished).toMatchObject({ status: 'cancelled', error })
    expect(await running.finished).toMatchObject({ error: { ...error, message: 'no longer needed' } })
    expect(onSettled).toHaveBeenCalledTimes(2)
    expect(await jobs.cancel(running.id)).toEqual({ outcome: 'not-cancellable' })
    await expect(jobs.cancel(running.id, 'x'.repeat(501))).rejects.toMatchObject({
      code: JOB_ERROR_CODES.CANCEL_REASON_TOO_LONG,
    })
  })

  it('ends a run by force that does not listen, for good', async () => {
    const work = gated({ cancelTimeoutMs: 10 })
    const { id, finished } = jobs.enqueue('work')
    await vi.waitFor(() => expect(log).toHaveLength(1))
    expect(await jobs.cancel(id, 'quickly')).toEqual({ outcome: 'timed-out' })
    const message = 'Cancel timed out after 10ms (reason: quickly)'
    expect(await finished).toMatchObject({ status: 'cancelled', error: { message } })
    work.open()
    await delay(10)
    expect(jobService.getById(id)).toEqual(await finished)
  })

  it('empties a whole queue, and everybody who waits for its jobs hears of it', async () => {
    const onSettled = vi.fn()
    handle({ execute: untilAborted, onSettled })
    const all = Array.from({ length: 3 }, () => jobs.enqueue('work'))
    const other = jobs.enqueue('work', null, { queue: 'other' })
    await vi.waitFor(() => expect(jobs.list({ status: ['running'] })).toHaveLength(2))
    expect(jobs.cancelMany({ queue: 'work' })).toEqual({ aborted: 1, transitioned: 2 })
    const ended = await Promise.all(all.map((job) => job.finished))
    expect(ended.map((job) => job.status)).toEqual(['cancelled', 'cancelled', 'cancelled'])
    expect(onSettled).toHaveBeenCalledTimes(3)
    expect(jobService.getById(other.id)?.status).toBe('running')
    expect(() => jobs.cancelMany({})).toThrow('empty filter')
  })
})

describe('a pause', () => {
  it('lets running jobs end, names those that do not, and keeps the others waiting', async () => {
    const work = gated()
    const running = jobs.enqueue('work', 'running')
    await vi.waitFor(() => expect(log).toHaveLength(1))
    const holds = [jobs.pause('backup'), jobs.pause()]
    const waiting = jobs.enqueue('work', 'waiting')
    expect(await jobs.drainInFlight({ timeoutMs: 10 })).toEqual({
      stragglerIds: [running.id],
      startupRecoveryPending: false,
    })
    work.open()
    expect(await jobs.drainInFlight({ timeoutMs: 60_000 })).toMatchObject({ stragglerIds: [] })
    holds[0]!.dispose()
    holds[0]!.dispose()
    await delay(20)
    expect(log).toEqual(['running'])
    holds[1]!.dispose()
    await waiting.finished
  })

  it('runs a single schedule and a retry once, after the release', async () => {
    let hold: Disposable | undefined
    handle({
      defaultRetryPolicy: quickly,
      execute: (context) => {
        note(context)
        if (hold) return
        hold = jobs.pause()
        throw new Error('no network')
      },
    })
    const retried = run('retry')
    await vi.waitFor(() => expect(hold).toBeDefined())
    jobs.registerJobSchedule({
      type: 'work',
      trigger: { kind: 'once', at: Date.now() + 10 },
      jobInputTemplate: 'scheduled',
      catchUpPolicy: { kind: 'skip-missed' },
    })
    await delay(50)
    expect(log).toEqual(['retry'])
    hold!.dispose()
    await retried
    await vi.waitFor(() => expect(log.toSorted()).toEqual(['retry', 'retry', 'scheduled']))
    jobs.pause().dispose()
    await delay(20)
    expect(log).toHaveLength(3)
  })
})

it('forgets old jobs, but none that is active', async () => {
  handle({ execute: () => {} })
  const old = await run()
  const db = app.get('DbService').getDb()
  db.$client.prepare('update job set finished_at = 1 where id = ?').run(old.id)
  const recent = await run()
  const waiting = jobs.enqueue('work', null, { scheduledAt: Date.now() + 60_000 })
  await jobs.runGC()
  expect(jobs.list().map((job) => job.id)).toEqual(expect.arrayContaining([recent.id, waiting.id]))
  expect(countJobs()).toBe(2)
  // One by one, as the hourly pass does with many.
  expect([2, 1, 0].map((keep) => jobService.pruneTerminalKeepLatestPerType(keep, 1))).toEqual([0, 0, 1])
})
