import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'

import { desktop } from '@runtime'

import { CacheService } from '@main/data/CacheService'
import { IpcChannel } from '@shared/ipc/IpcChannel'
import { FakeWindow } from '@tests/support/fakeWindow'
import { testApp, type TestApp } from '@tests/support/testApp'

import { IpcApiService } from '../../core/ipc/IpcApiService'
import { applyWindowBehavior } from './windowBehavior'
import { WindowManager } from './WindowManager'
import { mergeWindowOptions } from './windowOptions'
import { WINDOW_TYPE_REGISTRY, WindowType } from './windowTypes'

const services = { CacheService, IpcApiService, WindowManager }
let app: TestApp<typeof services>
let windows: WindowManager
const window = (id: string) => windows.getWindow(id) as FakeWindow
beforeEach(async () => {
  app = await testApp({ services })
  windows = app.get('WindowManager')
})
afterEach(() => app.stop())

it('opens a window each time, and forgets it when it closes', () => {
  const records: unknown[] = []
  windows.onWindowCreatedByType(WindowType.SubWindow, ({ id, window }) => {
    records.push(['created', id, window.page.getURL()])
  })
  windows.onWindowDestroyedByType(WindowType.SubWindow, ({ id }) => {
    records.push(['destroyed', id, windows.getInitData(id)])
  })

  const first = windows.open(WindowType.SubWindow, { initData: 'first' })
  const second = windows.open(WindowType.SubWindow, { initData: 'second' })
  expect(first).not.toBe(second)
  expect(windows.getWindowId(window(first))).toBe(first)
  expect(windows.getWindowIdByWebContents(window(second).page)).toBe(second)

  window(first).close()
  expect(windows.getWindowsByType(WindowType.SubWindow)).toEqual([window(second)])
  expect([windows.getWindow(first), windows.getWindowType(first), windows.close(first)]).toEqual([
    undefined,
    undefined,
    false,
  ])
  // The page has no address yet: those who hear of a window come before its page.
  expect(records).toEqual([
    ['created', first, ''],
    ['created', second, ''],
    ['destroyed', first, undefined],
  ])
})

it.each([
  ['auto', false, true],
  ['immediate', true, true],
  ['manual', false, false],
] as const)('shows a window in the way of its type: %s', (showMode, atOnce, whenPainted) => {
  const own = WINDOW_TYPE_REGISTRY.SubWindow.showMode
  WINDOW_TYPE_REGISTRY.SubWindow.showMode = showMode
  const id = windows.open(WindowType.SubWindow)
  WINDOW_TYPE_REGISTRY.SubWindow.showMode = own
  expect(window(id).isVisible()).toBe(atOnce)
  window(id).events.emit('ready-to-show', undefined)
  expect(window(id).isVisible()).toBe(whenPainted)
})

it('tells the page how its window stands', () => {
  const id = windows.open(WindowType.SubWindow)
  window(id).maximize()
  window(id).setFullScreen(true)
  window(id).setFullScreen(false)
  expect(window(id).page.sent).toEqual([
    [IpcChannel.IpcApi_Event, 'window.maximized_changed', true],
    [IpcChannel.IpcApi_Event, 'window.fullscreen_changed', true],
    [IpcChannel.IpcApi_Event, 'window.fullscreen_changed', false],
  ])
})

describe('a type with one window', () => {
  const { lifecycle } = WINDOW_TYPE_REGISTRY.SubWindow
  beforeEach(() => void Object.assign(WINDOW_TYPE_REGISTRY.SubWindow, { lifecycle: 'singleton' }))
  afterEach(() => void Object.assign(WINDOW_TYPE_REGISTRY.SubWindow, { lifecycle }))

  it('comes forward with its new task', () => {
    const id = windows.open(WindowType.SubWindow, { initData: 1 })
    expect(windows.open(WindowType.SubWindow)).toBe(id)
    expect(windows.open(WindowType.SubWindow, { initData: 2 })).toBe(id)
    expect([window(id).isVisible(), window(id).isFocused()]).toEqual([true, true])
    expect(windows.getInitData(id)).toBe(2)
    expect(window(id).page.sent).toEqual([[IpcChannel.IpcApi_Event, 'window.reused', 2]])
    expect(() => windows.create(WindowType.SubWindow)).toThrow(
      `Singleton window of type 'SubWindow' already exists (id: ${id})`,
    )
  })

  it('reopens where it was, once it is told to', () => {
    const place = { x: 50, y: 60, width: 700, height: 500 }
    const moveAndReopen = () => {
      const first = window(windows.open(WindowType.SubWindow))
      first.setBounds(place)
      first.close()
      return window(windows.open(WindowType.SubWindow)).getBounds()
    }
    expect(moveAndReopen()).not.toEqual(place)
    windows.setRememberBounds(WindowType.SubWindow, true)
    expect(moveAndReopen()).toEqual(place)
  })
})

it('sends web addresses to the browser and opens no window for any', () => {
  const openExternal = vi.spyOn(desktop, 'openExternal').mockResolvedValue()
  const { page } = window(windows.open(WindowType.SubWindow))
  expect(page.openWindow({ url: 'https://example.com/new' })).toBe('deny')
  expect(page.openWindow({ url: 'file:///etc/passwd' })).toBe('deny')
  expect(page.navigate('https://example.com/link')).toBe(false)
  expect(page.navigate(`${page.url}#part`)).toBe(true)
  expect(page.navigate(new URL('missing.html', page.url).href)).toBe(false)
  page.url = 'https://example.com/'
  expect(page.navigate('https://example.com/next')).toBe(true)
  expect(openExternal.mock.calls).toEqual([['https://example.com/new'], ['https://example.com/link']])
  openExternal.mockRestore()
})

it("lets the caller's options win over the type's, and those for this system over the others", () => {
  const system = ({ darwin: 'mac', win32: 'win' } as Record<string, string>)[process.platform] ?? 'linux'
  const own = WINDOW_TYPE_REGISTRY.SubWindow.windowOptions
  WINDOW_TYPE_REGISTRY.SubWindow.windowOptions = {
    title: 'type',
    width: 1,
    height: 1,
    webPreferences: { partition: 'type', bridge: 'a' },
    platformOverrides: { [system]: { width: 2, height: 2, x: 2, webPreferences: { bridge: 'b' } } },
  }
  const merged = mergeWindowOptions(WindowType.SubWindow, {
    height: 3,
    x: 3,
    webPreferences: { bridge: 'c' },
    platformOverrides: { [system]: { x: 4 } },
  })
  WINDOW_TYPE_REGISTRY.SubWindow.windowOptions = own
  expect(merged).toEqual({
    title: 'type',
    width: 2,
    height: 3,
    x: 4,
    webPreferences: { partition: 'type', bridge: 'c' },
  })
})

it('hides a window that loses the focus until the window is told to stay', () => {
  const native = new FakeWindow()
  const behavior = { hideOnBlur: true, alwaysOnTop: { level: 'floating', relativeLevel: 1 } }
  let override: boolean | undefined = false
  applyWindowBehavior(native, behavior, 'id', () => override, {})
  expect(native.alwaysOnTop).toEqual([])
  native.blur()
  expect(native.isVisible()).toBe(true)
  override = undefined
  native.blur()
  expect(native.isVisible()).toBe(false)

  applyWindowBehavior(native, behavior, 'id', () => override, { alwaysOnTop: true })
  expect(native.alwaysOnTop).toEqual([true, 'floating', 1])
})
