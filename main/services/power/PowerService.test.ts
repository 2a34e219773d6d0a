import { testApp, type TestApp } from '@tests/support/testApp'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'

import { application } from '../../core/application'
import { DependsOn, Injectable } from '../../core/lifecycle'
import { CacheService } from '../../data/CacheService'
import { DbService } from '../../data/db/DbService'
import { jobService } from '../../data/job/JobService'
import { PreferenceService } from '../../data/PreferenceService'
import { JobManager } from '../jobs/JobManager'
import { SchedulerService } from '../scheduler/SchedulerService'
import { PowerService } from './PowerService'
import type { PowerSignal } from './PowerSystem'

/** An operating system that does as the test says. */
const system = {
  tell: (() => {}) as (signal: PowerSignal) => void,
  isWatched: false,
  blockers: 0,
  failToBlock: () => {},
}

@Injectable('PowerService')
@DependsOn(['PreferenceService'])
class TestedPowerService extends PowerService {
  constructor() {
    super({
      watch: (listener) => {
        Object.assign(system, { tell: listener, isWatched: true })
        return { dispose: () => void (system.isWatched = false) }
      },
      isOnBattery: async () => false,
      getIdleTime: async () => 90,
      preventSleep: (onFailure) => {
        system.blockers += 1
        system.failToBlock = onFailure
        return { dispose: () => void (system.blockers -= 1) }
      },
    })
  }
}

const services = {
  DbService,
  CacheService,
  PreferenceService,
  SchedulerService,
  PowerService: TestedPowerService,
  JobManager,
}
let app: TestApp<typeof services>
let power: PowerService
beforeEach(async () => {
  Object.assign(system, { isWatched: false, blockers: 0 })
  app = await testApp({ services })
  onTestFinished(() => app.stop())
  power = app.get('PowerService')
})

const allowSleepPrevention = (allowed: boolean) =>
  app.get('PreferenceService').set('app.power.prevent_sleep_when_busy', allowed)

it('asks the system when somebody wants to know, and tells of changes alone', async () => {
  expect(system.isWatched).toBe(false)
  const log: string[] = []
  power.onSuspend(() => log.push('suspend'))
  power.onDidResume(() => log.push('resume'))
  power.onPowerSourceChange((source) => log.push(source))
  await vi.waitFor(() => expect(power.getPowerSource()).toBe('ac'))
  for (const signal of ['suspend', 'suspend', 'resume', 'resume', 'on-ac', 'on-battery'] as const) {
    system.tell(signal)
  }
  expect(log).toEqual(['ac', 'suspend', 'resume', 'battery'])
  expect([await power.getSystemIdleState(60), await power.getSystemIdleState(120)]).toEqual([
    'idle',
    'active',
  ])
})

it('keeps the computer awake while somebody wants it and the user allows it', async () => {
  const [first, second] = [power.preventSleep('backup'), power.preventSleep()]
  expect([power.isPreventingSleep(), system.blockers]).toEqual([false, 0])
  await allowSleepPrevention(true)
  expect([power.isPreventingSleep(), system.blockers]).toEqual([true, 1])
  first.dispose()
  first.dispose()
  expect(system.blockers).toBe(1)
  await allowSleepPrevention(false)
  expect(system.blockers).toBe(0)
  await allowSleepPrevention(true)
  system.failToBlock()
  power.preventSleep('another try')
  expect(system.blockers).toBe(2)
  second.dispose()
})

it('keeps the computer awake for long jobs', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  await app.restart()
  await allowSleepPrevention(true)
  const work = Promise.withResolvers<void>()
  app.get('JobManager').registerHandler('long', { execute: () => work.promise })
  const { id, finished } = app.get('JobManager').enqueue('long')
  await vi.waitFor(() => expect(jobService.getById(id)?.status).toBe('running'))
  vi.advanceTimersByTime(30_000)
  expect(system.blockers).toBe(1)
  work.resolve()
  await finished
  await new Promise((resolve) => setImmediate(resolve))
  vi.advanceTimersByTime(30_000)
  expect(system.blockers).toBe(0)
})

describe('a shutdown', () => {
  beforeEach(() => {
    vi.spyOn(application, 'quit').mockImplementation(() => {})
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    onTestFinished(() => {
      vi.useRealTimers()
      vi.restoreAllMocks()
    })
  })

  it('waits for the handlers, one after the other, then quits', async () => {
    const log: string[] = []
    power.registerShutdownHandler(() => void log.push('disposed')).dispose()
    power.registerShutdownHandler(async () => {
      await Promise.resolve()
      log.push('first')
      throw new Error('no disk')
    })
    power.registerShutdownHandler(() => void log.push('second'))
    vi.mocked(application.quit).mockImplementation(() => void log.push(`quit, held up: ${system.isWatched}`))
    system.tell('shutdown')
    await vi.waitFor(() => expect(system.isWatched).toBe(false))
    expect(log).toEqual(['first', 'second', 'quit, held up: true'])
  })

  it('is held up until the program has ended', async () => {
    vi.spyOn(application, 'isQuitting', 'get').mockReturnValue(true)
    power.getPowerPhase()
    system.tell('shutdown')
    await vi.waitFor(() => expect(application.quit).toHaveBeenCalled())
    await app.stop()
    expect(system.isWatched).toBe(true)
  })

  it('does not wait for ever', async () => {
    power.registerShutdownHandler(() => new Promise(() => {}))
    system.tell('shutdown')
    await vi.advanceTimersByTimeAsync(2999)
    expect(application.quit).not.toHaveBeenCalled()
    await vi.advanceTimersByTimeAsync(1)
    expect(application.quit).toHaveBeenCalled()
  })
})
