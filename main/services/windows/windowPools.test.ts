import { setImmediate as nextTurn } from 'node:timers/promises'

import { afterEach, beforeEach, expect, it, vi } from 'vitest'

import { isX11Session } from '@runtime/desktop/x11'

import { IpcChannel } from '@shared/ipc/IpcChannel'
import type { FakeWindow } from '@tests/support/fakeWindow'
import { testApp, type TestApp } from '@tests/support/testApp'

import { application } from '../../core/application'
import { IpcApiService } from '../../core/ipc/IpcApiService'
import { WindowManager } from './WindowManager'
import {
  type PoolConfig,
  type SingletonConfig,
  WINDOW_TYPE_REGISTRY,
  WindowType,
  type WindowTypeMetadata,
} from './windowTypes'

vi.mock('@runtime/desktop/x11', () => ({ isX11Session: vi.fn(() => true) }))

const services = { IpcApiService, WindowManager }
const type = WindowType.SelectionAction
const own = WINDOW_TYPE_REGISTRY[type]
const MINUTE = 60_000
let app: TestApp<typeof services>
let windows: WindowManager

/** The application with one type of windows that are kept in this way. */
async function start(lifecycle: Partial<WindowTypeMetadata>): Promise<void> {
  const { htmlPath, windowOptions } = own
  WINDOW_TYPE_REGISTRY[type] = { htmlPath, windowOptions, ...lifecycle } as WindowTypeMetadata
  app = await testApp({ services })
  windows = app.get('WindowManager')
}
const startPool = (poolConfig: PoolConfig) => start({ lifecycle: 'pooled', poolConfig })
const startSingleton = (singletonConfig: SingletonConfig) =>
  start({ lifecycle: 'singleton', singletonConfig })

const window = (id: string) => windows.getWindow(id) as FakeWindow
const all = () => windows.getWindowsByType(type) as FakeWindow[]
const open = (count: number) => Array.from({ length: count }, () => window(windows.open(type)))

beforeEach(() => void vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'Date'] }))
afterEach(async () => {
  await app.stop()
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
  WINDOW_TYPE_REGISTRY[type] = own
})

it('hides a closed window and brings it back for the next task', async () => {
  await startPool({ recycleMaxSize: 1 })
  const id = windows.open(type, { initData: 'first', options: { width: 900, height: 700 } })
  window(id).close()
  window(id).events.emit('ready-to-show', undefined)
  expect([window(id).isVisible(), windows.getInitData(id)]).toEqual([false, undefined])

  expect(windows.open(type, { initData: 'second', options: { x: 7, y: 8 } })).toBe(id)
  expect([window(id).isVisible(), window(id).isFocused(), windows.getInitData(id)]).toEqual([
    true,
    true,
    'second',
  ])
  expect(window(id).page.sent).toEqual([
    [IpcChannel.IpcApi_Event, 'window.hidden', undefined],
    [IpcChannel.IpcApi_Event, 'window.reused', 'second'],
  ])
  expect(window(id).getBounds()).toEqual({ x: 7, y: 8, width: 500, height: 400 })
})

it.each([
  ['no more windows than its pool may have', { recycleMaxSize: 2 }, [false, true, true]],
  ['none when its pool recycles none', { initialSize: 0, recycleMinSize: 1 }, [false, false, false]],
])('keeps %s', async (_, config, kept) => {
  await startPool(config)
  const opened = open(3)
  for (const each of opened) windows.close(windows.getWindowId(each)!)
  expect(opened.map((each) => !each.isDestroyed())).toEqual(kept)
})

it('has a window ready in advance, and the next one soon after it was taken', async () => {
  await startPool({ standbySize: 1 })
  const [ready] = all()
  expect(ready!.isVisible()).toBe(false)
  expect(open(1)).toEqual([ready])
  expect(all()).toHaveLength(1)
  await nextTurn()
  expect(all().map((each) => each.isVisible())).toEqual([true, false])
})

it('fills a lazy pool when the first window is closed', async () => {
  await startPool({ recycleMinSize: 2, recycleMaxSize: 3 })
  expect(all()).toEqual([])
  open(1)[0]!.close()
  expect(all().map((each) => each.isVisible())).toEqual([false, false])
})

it('keeps no window while its pool is suspended', async () => {
  await startPool({ standbySize: 2, recycleMaxSize: 4 })
  const [used] = open(1) // Another one is on its way.
  expect(windows.suspendPool(type)).toBe(1)
  await nextTurn()
  expect(all()).toEqual([used])
  const [untracked] = open(1)
  for (const each of all()) each.close()
  expect([used!.isDestroyed(), untracked!.isDestroyed()]).toEqual([true, true])

  windows.resumePool(type)
  expect(all().map((each) => each.isVisible())).toEqual([false, false])
  expect(windows.suspendPool(WindowType.Main)).toBe(0)
})

it('never uses a window again whose page has crashed', async () => {
  await startPool({ recycleMaxSize: 3 })
  const crash = ({ page }: FakeWindow) => page.events.emit('crashed', { reason: 'killed' })
  const [idle, inUse] = open(2) as [FakeWindow, FakeWindow]
  idle.close()
  crash(idle)
  crash(inUse)
  inUse.close()
  expect(all()).toEqual([])
  expect(open(1)[0]!.isDestroyed()).toBe(false)
})

it('lets idle windows go one by one, and all but the least number when nobody comes for long', async () => {
  await startPool({ recycleMinSize: 1, recycleMaxSize: 5, inactivityTimeout: 300, decayInterval: 90 })
  for (const each of open(5)) each.close()
  const left = [1, 2, 4, 5, 6].map((minutes, i, at) => {
    vi.advanceTimersByTime((minutes - (at[i - 1] ?? 0)) * MINUTE)
    return all().length
  })
  expect(left).toEqual([5, 4, 3, 3, 1])
  expect(vi.getTimerCount()).toBe(0)
})

it.each([
  ['for the time it may wait', { retentionTime: 300 }, [true, true, false]],
  ['for ever', { retentionTime: -1 }, [true, true, true]],
  ['for ever when it was made in advance', { warmup: 'eager', retentionTime: 300 }, [true, true, true]],
  ['not at all without a time', { retentionTime: 0 }, [false, false, false]],
  ['not at all when the time is no whole number', { retentionTime: 2.5 }, [false, false, false]],
  ['not at all when the time is negative', { retentionTime: -2 }, [false, false, false]],
] as const)('keeps the window of a singleton type %s', async (_, config, kept) => {
  await startSingleton(config)
  const id = windows.open(type, { initData: 'task' })
  expect(windows.open(type)).toBe(id)
  const native = window(id)
  native.close()
  const lives = [0, 5, 1].map((minutes) => {
    vi.advanceTimersByTime(minutes * MINUTE)
    return !native.isDestroyed()
  })
  expect(lives).toEqual(kept)
  expect(native.isVisible() && !native.isDestroyed()).toBe(false)
  expect(windows.open(type) === id).toBe(kept[2])
})

it('makes the window of an eager singleton type in advance, once', async () => {
  await startSingleton({ warmup: 'eager', retentionTime: -1 })
  const [ready] = all()
  expect(ready!.isVisible()).toBe(false)
  expect(open(2)).toEqual([ready, ready])
})

it.each([
  ['the application quits', () => vi.spyOn(application, 'isQuitting', 'get').mockReturnValue(true)],
  ['the desktop can only make it small', () => vi.mocked(isX11Session).mockReturnValue(false)],
])('lets a window end when %s', async (_, prepare) => {
  await startPool({ recycleMaxSize: 1 })
  const [opened] = open(1)
  const mock = prepare()
  opened!.close()
  expect(opened!.isDestroyed()).toBe(true)
  mock.mockRestore()
})
