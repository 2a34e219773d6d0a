import { writeFileSync } from 'node:fs'

import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'

import { app as runtime, desktop, dialogs, messages } from '@runtime'

import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { PreferenceService } from '@main/data/PreferenceService'
import { IpcChannel } from '@shared/ipc/IpcChannel'
import { FakeWindow } from '@tests/support/fakeWindow'
import { testApp, type TestApp } from '@tests/support/testApp'

import { application } from '../../core/application'
import { IpcApiService } from '../../core/ipc/IpcApiService'
import { CommandService } from '../command/CommandService'
import { openRouteInMainWindow } from './mainWindowRequests'
import { MainWindowService } from './MainWindowService'
import { WindowManager } from './WindowManager'
import { WindowType } from './windowTypes'

const services = {
  DbService,
  CacheService,
  PreferenceService,
  IpcApiService,
  WindowManager,
  MainWindowService,
  CommandService,
}
let app: TestApp<typeof services>
const mainWindow = () => app.get('WindowManager').getWindowsByType(WindowType.Main)[0] as FakeWindow
const request = (window: FakeWindow, route: string, input?: unknown) =>
  messages.request(window.page.messageEvent(), IpcChannel.IpcApi_Request, [route, input])
const eventsOf = (window: FakeWindow) =>
  window.page.sent.filter(([channel]) => channel === IpcChannel.IpcApi_Event).map(([, ...event]) => event)

beforeEach(async () => {
  app = await testApp({ services })
  mainWindow().focus()
})
afterEach(async () => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  await app.stop()
})

it('opens where and as it was closed', async () => {
  mainWindow().setBounds({ x: 300, y: 200, width: 1000, height: 650 })
  mainWindow().maximize()
  await app.restart()
  expect(mainWindow().getBounds()).toEqual({ x: 300, y: 200, width: 1000, height: 650 })
  expect(mainWindow().isMaximized()).toBe(true)
})

it('zooms in steps within its limits, and the setting says what the pages show', async () => {
  const shown = vi.spyOn(runtime, 'setZoomFactor').mockReturnValue()
  const zoom = async (step: string) => {
    await request(mainWindow(), 'command.execute', `app.zoom.${step}`)
    return app.get('PreferenceService').get('app.zoom_factor')
  }
  expect([await zoom('in'), await zoom('in'), await zoom('in')]).toEqual([1.1, 1.2, 1.3])
  await app.get('PreferenceService').set('app.zoom_factor', 0.6)
  expect([await zoom('out'), await zoom('out'), await zoom('reset')]).toEqual([0.5, 0.5, 1])
  expect(shown.mock.calls.flat()).toEqual([1.1, 1.2, 1.3, 0.6, 0.5, 1])
})

describe('closing it', () => {
  it('quits the program', () => {
    const quit = vi.spyOn(application, 'quit').mockImplementation(() => {
      vi.spyOn(application, 'isQuitting', 'get').mockReturnValue(true)
    })
    const window = mainWindow()
    window.close()
    expect(quit).toHaveBeenCalledOnce()
    expect(window.isDestroyed()).toBe(true)
  })

  it('is refused while unfinished work refuses to quit', () => {
    vi.spyOn(application, 'quit').mockImplementation(() => {})
    const window = mainWindow()
    window.close()
    expect(window.isDestroyed()).toBe(false)
    window.destroy() // The browser had closed it already.
    expect(mainWindow()).not.toBe(window)
  })
})

it('reloads a page that crashed, and gives up when it crashes again within a minute', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const exit = vi.spyOn(application, 'forceExit').mockImplementation(() => undefined as never)
  const { page } = mainWindow()
  const crashAfter = (seconds: number) => {
    vi.setSystemTime(Date.now() + seconds * 1000)
    page.events.emit('crashed', { reason: 'killed' })
  }
  crashAfter(0)
  crashAfter(90)
  expect([page.reloads, exit.mock.calls]).toEqual([2, []])
  crashAfter(30)
  expect([page.reloads, exit.mock.calls]).toEqual([2, [[1]]])
})

it('tells the next page that the last one hung, also after a restart, until one has begun elsewhere', async () => {
  const hasFailed = () => app.get('CacheService').getShared('ui.tabs.has_failed') ?? false
  const { events } = mainWindow().page
  events.emit('unresponsive', undefined)
  events.emit('responsive', undefined)
  expect(hasFailed()).toBe(false)
  events.emit('unresponsive', undefined)
  await app.restart()
  expect(hasFailed()).toBe(true)
  app.get('CacheService').deleteShared('ui.tabs.has_failed')
  await app.restart()
  expect(hasFailed()).toBe(false)
})

it('takes another window in place of one that hangs when the person wants it', async () => {
  const window = mainWindow()
  window.show()
  dialogs.answerNext(1)
  window.page.events.emit('unresponsive', undefined)
  await vi.waitFor(() => expect(window.isDestroyed()).toBe(true))
  expect(mainWindow().isDestroyed()).toBe(false)
})

it('keeps its page and opens every other address in the program it belongs to', () => {
  const openExternal = vi.spyOn(desktop, 'openExternal').mockResolvedValue()
  const { page } = mainWindow()
  expect(page.navigate(page.url)).toBe(true)
  for (const url of ['https://example.com/', 'mailto:a@example.com', 'file:///etc/passwd']) {
    expect(page.navigate(url)).toBe(false)
    expect(page.openWindow({ url })).toBe('deny')
  }
  expect(openExternal.mock.calls.flat()).toEqual([
    'https://example.com/',
    'https://example.com/',
    'mailto:a@example.com',
    'mailto:a@example.com',
  ])
})

it('lets account pages of model services open beside it, as dialogs alone', () => {
  const openExternal = vi.spyOn(desktop, 'openExternal').mockResolvedValue()
  const url = 'https://account.siliconflow.cn/oauth?client_id=1'
  const { page } = mainWindow()
  const other = 'https://example.com/https://account.siliconflow.cn/oauth'
  expect(page.openWindow({ url, isDialog: true })).toBe('allow')
  expect(page.openWindow({ url })).toBe('deny')
  expect(page.openWindow({ url: other, isDialog: true })).toBe('deny')
  expect(openExternal.mock.calls.flat()).toEqual([url, other])
})

it('opens stored files by their old addresses, and nothing else that way', async () => {
  const openPath = vi.spyOn(desktop, 'openPath').mockResolvedValue()
  const openExternal = vi.spyOn(desktop, 'openExternal').mockResolvedValue()
  const file = application.getPath('feature.files.data', 'a b.txt')
  writeFileSync(file, '')
  const { page } = mainWindow()
  const elsewhere = 'https://example.com/?next=http://file/a'
  page.openWindow({ url: elsewhere })
  page.openWindow({ url: 'http://file/' })
  page.openWindow({ url: 'http://file/..%2F..%2Fsecret.txt' })
  page.openWindow({ url: 'http://file/a%20b.txt' })
  await vi.waitFor(() => expect(openPath.mock.calls).toEqual([[file]]))
  expect(openExternal.mock.calls).toEqual([[elsewhere]])
})

describe('a path to open', () => {
  it('reaches the window that lives', async () => {
    const window = mainWindow()
    await request(window, 'window.get_init_data')
    window.minimize()
    openRouteInMainWindow('/settings/about')
    expect(eventsOf(window)).toEqual([['navigation.open_route_requested', { to: '/settings/about' }]])
    expect(window.isMinimized()).toBe(false)
  })

  it.each([
    ['is created for it', () => mainWindow().destroy()],
    ['is loading its page again', () => void mainWindow().page.events.emit('did-navigate', { url: '' })],
  ])('waits in the init data of a window that %s until the page says that it is open', async (_, prepare) => {
    await request(mainWindow(), 'window.get_init_data')
    prepare()
    openRouteInMainWindow('/app/knowledge')
    openRouteInMainWindow('/app/files')
    openRouteInMainWindow('/settings/about')
    const window = mainWindow()
    const initData = { kind: 'navigation', to: '/app/knowledge', requestId: expect.any(Number) as number }
    const { data } = (await request(window, 'window.get_init_data')) as { data: typeof initData }
    expect(data).toEqual(initData)

    await request(window, 'navigation.ack_open_route', { requestId: data.requestId - 1 })
    expect(await request(window, 'window.get_init_data')).toEqual({ ok: true, data })
    await request(window, 'navigation.ack_open_route', { requestId: data.requestId })
    expect(await request(window, 'window.get_init_data')).toEqual({ ok: true })
    // The others follow, none is lost.
    expect(eventsOf(window).filter(([event]) => event === 'navigation.open_route_requested')).toEqual([
      ['navigation.open_route_requested', { to: '/app/files' }],
      ['navigation.open_route_requested', { to: '/settings/about' }],
    ])
  })
})

it('quotes into a window that had to be made for it, once its page listens', async () => {
  mainWindow().destroy()
  app.get('MainWindowService').quoteToMainWindow('a text')
  const window = mainWindow()
  const quotes = () => window.page.sent.filter(([channel]) => channel === IpcChannel.App_QuoteToMain)
  expect(quotes()).toEqual([])
  await request(window, 'window.get_init_data')
  await vi.waitFor(() => expect(quotes()).toEqual([[IpcChannel.App_QuoteToMain, 'a text']]))
})

it('gives a tab a window of its own and takes it back', async () => {
  const tab = { id: 'tab-1', type: 'route', url: '/app/chat?topic=1', title: 'Greetings' }
  await request(mainWindow(), 'window.get_init_data')
  await request(mainWindow(), 'tab.detach', { ...tab, droppedAt: { x: 500, y: 300 } })
  const [subWindow] = app.get('WindowManager').getWindowsByType(WindowType.SubWindow) as FakeWindow[]
  expect(await request(subWindow!, 'window.get_init_data')).toMatchObject({
    data: { tabId: 'tab-1', url: tab.url, title: tab.title, type: 'route' },
  })
  // Under the pointer.
  expect(subWindow!.getBounds()).toMatchObject({ x: 380, y: 284 })

  expect(await request(mainWindow(), 'tab.attach', tab)).toMatchObject({ ok: false })
  expect(await request(subWindow!, 'tab.attach', tab)).toEqual({ ok: true })
  expect(subWindow!.isDestroyed()).toBe(true)
  expect(eventsOf(mainWindow())).toEqual([['tab.attach_requested', tab]])
})

it('hides and shows by turns', () => {
  const service = app.get('MainWindowService')
  const window = mainWindow()
  service.toggleMainWindow()
  expect(window.isVisible()).toBe(false)
  service.toggleMainWindow()
  expect([window.isVisible(), window.isFocused()]).toEqual([true, true])
  window.setFullScreen(true)
  service.toggleMainWindow()
  expect(window.isVisible()).toBe(true)
})

it('calls a listener that comes late for the window that already lives', () => {
  const listener = vi.fn()
  app.get('MainWindowService').onMainWindowCreated(listener)
  expect(listener).toHaveBeenCalledExactlyOnceWith(mainWindow())
})
