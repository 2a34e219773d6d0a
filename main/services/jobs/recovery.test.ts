import { JOB_ERROR_CODES, type JobSnapshot } from '@shared/data/job'
import { bundleProgram, startProgram } from '@tests/support/ownProcess'
import { testJobs, untilAborted } from '@tests/support/testJobs'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { describe, expect, it, onTestFinished, vi } from 'vitest'

import { application } from '../../core/application'
import { type LifecycleEventPayload, LifecycleEvents, LifecycleManager } from '../../core/lifecycle'
import { jobService } from '../../data/job/JobService'
import type { JobHandler } from './jobHandler'
import { settleLeftover } from './startupRecovery'

const ROOT = path.resolve(import.meta.dirname, '../../..')

it('settles by their mode what a killed process has left', async () => {
  const source = path.join(import.meta.dirname, 'fixtures/program.ts')
  const script = await bundleProgram(source, path.join(ROOT, 'dist/jobsTest'))
  const folder = mkdtempSync(path.join(tmpdir(), 'vorelith-jobs-'))
  const start = (which: string) => startProgram(script, folder, which)
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))

  const first = start('first')
  await once(first.stdout, 'data')
  first.kill('SIGKILL')
  await once(first, 'exit')

  const { CANCELLED, INTERRUPTED, UNKNOWN_TYPE } = JOB_ERROR_CODES
  expect(JSON.parse(await text(start('second').stdout))).toEqual(
    expect.arrayContaining([
      ['retry', 'begun', 'completed', 1, null],
      ['retry', 'unwanted', 'cancelled', 0, CANCELLED],
      ['abandon', 'begun', 'failed', 0, INTERRUPTED],
      ['abandon', 'again', 'completed', 1, null],
      ['abandon', 'again in a transaction', 'completed', 1, null],
      ['singleton', 'begun', 'completed', 1, null],
      ['singleton', 'begun', 'cancelled', 0, CANCELLED],
      ['gone', 'begun', 'failed', 0, UNKNOWN_TYPE],
    ]),
  )
})

it('gives up a job that crashes the program again and again', () => {
  const handler: JobHandler = { recovery: 'retry', execute: () => {} }
  const left = (attempt: number, maxAttempts: number) =>
    settleLeftover({ status: 'running', attempt, maxAttempts } as JobSnapshot, handler, false)
  expect([0, 1, 2].map((attempt) => left(attempt, 3)?.status)).toEqual(['pending', 'pending', 'failed'])
  expect([0, 1].map((attempt) => left(attempt, 1)?.status)).toEqual(['pending', 'failed'])
})

describe('a quit', () => {
  it('costs a job none of its runs, and leaves the others to the next start', async () => {
    const execute = vi.fn(untilAborted)
    const onSettled = vi.fn()
    const test = await testJobs({
      again: { recovery: 'retry', execute },
      once: { execute: untilAborted, onSettled },
    })
    const ids = ['again', 'once'].map((type) => test.jobs.enqueue(type, null, { maxAttempts: 1 }).id)
    await test.pass(0)
    execute.mockResolvedValue('done')
    await test.comeBackAfter(0)
    expect(ids.map((id) => jobService.getById(id))).toMatchObject([
      { status: 'completed', attempt: 0 },
      { status: 'failed', error: { code: JOB_ERROR_CODES.INTERRUPTED } },
    ])
    expect(onSettled).toHaveBeenCalledTimes(1)
  })

  it('waits for a job that does not listen, but leaves half of the time to the other services', async () => {
    const test = await testJobs({ work: { execute: () => new Promise(() => {}) } })
    test.jobs.enqueue('work')
    await test.pass(0)
    const restarted = vi.fn()
    void test.app.restart().then(restarted)
    await test.pass(4999)
    expect(restarted).not.toHaveBeenCalled()
    await test.pass(1)
    await vi.waitFor(() => expect(restarted).toHaveBeenCalled())
  })

  it('ends its jobs before the services that they work with', async () => {
    const log: string[] = []
    const test = await testJobs({
      work: { execute: (context) => untilAborted(context).finally(() => log.push('job')) },
    })
    test.jobs.enqueue('work')
    await test.pass(0)
    const lifecycle = LifecycleManager.getInstance()
    lifecycle.on(LifecycleEvents.SERVICE_STOPPED, ({ name }: LifecycleEventPayload) => log.push(name))
    const quit = vi.spyOn(application, 'isQuitting', 'get').mockReturnValue(true)
    await test.app.restart()
    quit.mockRestore()
    expect(log.slice(0, 3)).toEqual(['job', 'HandlerService', 'JobManager'])
  })
})

it('holds up a start while a pause lasts, then finishes it before anything else', async () => {
  const log: unknown[] = []
  const execute: JobHandler['execute'] = ({ input }) => log.push(input)
  const onMissed = vi.fn(() => new Promise((resolve) => setTimeout(resolve, 1000)))
  const test = await testJobs({ work: { execute, onMissed } })
  for (const name of ['a', 'b', 'c']) {
    test.jobs.registerJobSchedule({
      type: 'work',
      name,
      trigger: { kind: 'interval', ms: 60_000 },
      jobInputTemplate: name,
      catchUpPolicy: { kind: 'skip-missed' },
    })
  }
  vi.setSystemTime(Date.now() + 90_000)
  await test.app.restart()
  const early = test.jobs.pause('before the start')
  await test.pass(20_000)
  expect(onMissed).not.toHaveBeenCalled()
  early.dispose()
  await test.pass(500)
  const late = test.jobs.pause('in the middle')
  expect(await drain(100)).toEqual({ stragglerIds: [], startupRecoveryPending: true })
  expect(await drain(1000)).toEqual({ stragglerIds: [], startupRecoveryPending: false })
  await test.pass(20_000)
  expect(onMissed).toHaveBeenCalledTimes(1)
  const waiting = test.jobs.enqueue('work', 'waiting')
  late.dispose()
  await test.pass(1500)
  expect(log).toEqual([])
  await test.pass(1500)
  await waiting.finished
  expect(onMissed).toHaveBeenCalledTimes(3)
  await vi.waitFor(() => expect(log).toEqual(['waiting', 'a', 'b', 'c']))

  async function drain(timeoutMs: number) {
    const result = test.jobs.drainInFlight({ timeoutMs })
    await test.pass(timeoutMs)
    return result
  }
})
