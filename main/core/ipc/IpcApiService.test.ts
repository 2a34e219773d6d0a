import { pathToFileURL } from 'node:url'

import { afterAll, beforeAll, expect, it } from 'vitest'

import { messages, type MessageEvent } from '@runtime'

import { WindowManager } from '@main/services/windows/WindowManager'
import { WindowType } from '@main/services/windows/windowTypes'
import { IpcChannel } from '@shared/ipc/IpcChannel'
import { FakeWindow } from '@tests/support/fakeWindow'
import { testApp, type TestApp } from '@tests/support/testApp'

import { application } from '../application'
import { IpcApiService } from './IpcApiService'

const services = { IpcApiService, WindowManager }
let app: TestApp<typeof services>
let windowId: string
let window: FakeWindow
beforeAll(async () => {
  app = await testApp({ services })
  windowId = app.get('WindowManager').open(WindowType.SubWindow, { initData: { tabId: 'a' } })
  window = app.get('WindowManager').getWindow(windowId) as FakeWindow
})
afterAll(() => app.stop())

const request = (route: string, input?: unknown, event: MessageEvent = window.page.messageEvent()) =>
  messages.request(event, IpcChannel.IpcApi_Request, [route, input])

it('answers a route for the window that asks', async () => {
  expect(await request('window.get_init_data')).toEqual({ ok: true, data: { tabId: 'a' } })
  expect(await request('window.maximize')).toEqual({ ok: true })
  expect(window.isMaximized()).toBe(true)
})

it('serves a trusted page without a managed window, except for routes that act on one', async () => {
  const stranger = new FakeWindow()
  stranger.page.url = window.page.url
  const event = stranger.page.messageEvent()
  expect(await request('app.get_info', undefined, event)).toMatchObject({ ok: true })
  expect(await request('window.minimize', undefined, event)).toMatchObject({
    ok: false,
    error: { code: 'INTERNAL', message: 'Only a window of the application can ask for this' },
  })
})

it.each(['window.explode', 'constructor', 'toString', '__proto__'])('knows no route "%s"', async (route) => {
  expect(await request(route)).toEqual({
    ok: false,
    error: { code: 'ROUTE_NOT_FOUND', message: `Unknown IpcApi route: ${route}` },
  })
})

it('says what is wrong with an input, unknown fields included', async () => {
  const wrong = { path: 7, extra: true }
  expect(await request('navigation.open_route_in_main', wrong)).toMatchObject({
    ok: false,
    error: {
      code: 'VALIDATION_FAILED',
      message: 'Invalid input for navigation.open_route_in_main',
      data: { issues: [{ path: ['path'] }, { code: 'unrecognized_keys', keys: ['extra'] }] },
    },
  })
})

it('refuses frames and foreign pages in its own form', async () => {
  const frame = { url: window.page.url, parent: { url: window.page.url, parent: null } }
  const foreign = { url: pathToFileURL(app.folder).href, parent: null }
  for (const senderFrame of [frame, foreign, null]) {
    expect(await request('app.get_info', undefined, window.page.messageEvent(senderFrame))).toMatchObject({
      ok: false,
      error: { code: 'FORBIDDEN_SENDER' },
    })
  }
})

it("passes a handler's own error on as it is", async () => {
  expect(await request('system.shell.open_path', '/tmp/setup.exe')).toMatchObject({
    ok: false,
    error: { code: 'FILE_OPEN_BLOCKED_UNSAFE_TYPE', message: 'Opening this file would run it: setup.exe' },
  })
})

it('sends events to the windows they are for', () => {
  const ipc = app.get('IpcApiService')
  const other = application.get('WindowManager').open(WindowType.SubWindow)
  const otherWindow = application.get('WindowManager').getWindow(other) as FakeWindow
  window.page.sent.length = 0

  ipc.send(other, 'window.maximized_changed', true)
  ipc.send('nobody', 'window.maximized_changed', true)
  ipc.broadcastToType(WindowType.Main, 'navigation.open_route_requested', { to: '/' })
  ipc.broadcast('system.native_theme_updated', 'dark')

  const news = [IpcChannel.IpcApi_Event, 'system.native_theme_updated', 'dark']
  expect(window.page.sent).toEqual([news])
  expect(otherWindow.page.sent).toEqual([[IpcChannel.IpcApi_Event, 'window.maximized_changed', true], news])
})
