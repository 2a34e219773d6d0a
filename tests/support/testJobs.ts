import { onTestFinished, vi } from 'vitest'

import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { application } from '@main/core/application'
import { BaseService, DependsOn, Injectable } from '@main/core/lifecycle'
import type { JobContext, JobHandler } from '@main/services/jobs/jobHandler'
import { JobManager } from '@main/services/jobs/JobManager'
import { SchedulerService } from '@main/services/scheduler/SchedulerService'

import { testApp } from './testApp'

/** A job that ends as soon as its signal aborts. */
export const untilAborted = ({ signal }: JobContext): Promise<unknown> =>
  new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason as Error)))

/** Jobs on a fresh profile, with a clock that the test sets; each start registers the handlers anew. */
export async function testJobs(handlers: Record<string, JobHandler>, startsAt = '2026-03-02T12:00:00Z') {
  @Injectable('HandlerService')
  @DependsOn(['JobManager'])
  class HandlerService extends BaseService {
    protected override onInit(): void {
      for (const type in handlers) application.get('JobManager').registerHandler(type, handlers[type]!)
    }
  }
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  vi.setSystemTime(startsAt)
  const app = await testApp({
    services: { DbService, CacheService, SchedulerService, JobManager, HandlerService },
  })
  onTestFinished(async () => {
    await app.stop()
    vi.useRealTimers()
  })

  const pass = async (milliseconds: number): Promise<void> => {
    await vi.advanceTimersByTimeAsync(milliseconds)
    // Jobs begin in the pauses of the thread, which the clock of the test does not know.
    await new Promise((resolve) => setImmediate(resolve))
  }
  return {
    app,
    get jobs() {
      return app.get('JobManager')
    },
    pass,
    /** The program is closed for so long, then started again. */
    async comeBackAfter(milliseconds: number): Promise<void> {
      vi.setSystemTime(Date.now() + milliseconds)
      await app.restart()
      await pass(10_000)
    },
  }
}
