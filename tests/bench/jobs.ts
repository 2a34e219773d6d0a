import { rmSync } from 'node:fs'
import path from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { pathToFileURL } from 'node:url'

import { messages } from '@runtime'

import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { application } from '@main/core/application'
import { JobManager } from '@main/services/jobs/JobManager'
import { shareThread } from '@main/core/shareThread'
import { SchedulerService } from '@main/services/scheduler/SchedulerService'
import { IpcChannel } from '@shared/ipc/IpcChannel'

import { FakeWindow } from '../support/fakeWindow'
import { testApp } from '../support/testApp'
import type { Benchmark } from './types'

const JOBS = 10_000

let longestStop = 0

/** With a window that follows every job. */
async function runJobs(): Promise<number> {
  const app = await testApp({ services: { DbService, CacheService, SchedulerService, JobManager } })
  process.once('exit', () => rmSync(app.folder, { recursive: true, force: true }))
  const { page } = new FakeWindow()
  page.url = pathToFileURL(path.join(application.getPath('app.root'), 'index.html')).href
  page.send = (...message) => void JSON.stringify(message)
  await messages.request(page.messageEvent(), IpcChannel.Cache_GetAllShared, [])

  const jobs = app.get('JobManager')
  jobs.registerHandler('short', { defaultConcurrency: 16, execute: async ({ input }) => input })
  const stops = monitorEventLoopDelay({ resolution: 1 })
  stops.enable()
  const start = performance.now()
  const ended: Promise<unknown>[] = []
  while (ended.length < JOBS) {
    await shareThread()
    app.get('DbService').withWriteTx((tx) => {
      for (let i = 0; i < 25; i += 1) ended.push(jobs.enqueueTx(tx, 'short', { i }).finished)
    })
  }
  await Promise.all(ended)
  const duration = performance.now() - start
  await jobs.runGC()
  stops.disable()
  longestStop = stops.max / 1e6
  await app.stop()
  return duration
}

export const benchmarks: Benchmark[] = [
  { name: '10,000 short jobs', unit: 'ms', target: 10_000, run: runJobs },
  { name: 'longest wait of a window meanwhile', unit: 'ms', target: 50, run: async () => longestStop },
]
