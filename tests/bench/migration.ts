import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { makeOldProfile } from '../support/oldProfile/oldProfile'
import { startApp } from '../support/startApp'
import type { Benchmark } from './types'

const FEW = 2000
const MANY = 20_000

interface Run {
  /** The most that the main process has ever had. */
  megabytes: number
  longestStandstillMs: number
}

async function takeOver(messages: number): Promise<Run> {
  const folder = mkdtempSync(path.join(os.tmpdir(), 'vorelith-old-'))
  await makeOldProfile(path.join(folder, 'userData'), messages)
  const app = await startApp({ folder, waitForWindow: '/windows/migration/' })
  try {
    const { page } = app
    const moves = page.evaluate(watchBar)
    await page.getByRole('button', { name: 'Take over my data' }).click()
    const times = await moves
    const megabytes =
      Number(/VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${app.pid}/status`, 'utf8'))![1]) / 1024
    return { megabytes, longestStandstillMs: Math.max(...times.slice(1).map((time, i) => time - times[i]!)) }
  } finally {
    await app.stop()
    rmSync(folder, { recursive: true, force: true })
  }
}

/** Runs in the page: the times at which the bar has moved, once everything is there. */
function watchBar(): Promise<number[]> {
  const times: number[] = []
  let last = ''
  return new Promise((resolve) => {
    const look = () => {
      const width = document.querySelector<HTMLElement>('[role=progressbar] > div')?.style.width ?? ''
      if (width && width !== last) times.push(performance.now())
      last = width
      if (document.querySelector('[data-ui="migration-v2.confetti"]')) resolve(times)
      else requestAnimationFrame(look)
    }
    look()
  })
}

let many: Run

export const benchmarks: Benchmark[] = [
  {
    name: 'Memory for taking over ten times as many old messages',
    unit: '×',
    target: 1.5,
    async run() {
      const few = await takeOver(FEW)
      many = await takeOver(MANY)
      return many.megabytes / few.megabytes
    },
  },
  {
    name: 'Longest standstill of the bar meanwhile',
    unit: 'ms',
    target: 1000,
    run: async () => many.longestStandstillMs,
  },
]
