import { readdirSync, readFileSync } from 'node:fs'
import path from 'node:path'

import { afterEach, beforeEach, expect, it, vi } from 'vitest'

import { app as runtime, type AppEvents, desktop, messages } from '@runtime'

import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { PreferenceService } from '@main/data/PreferenceService'
import { linkActions } from '@main/linkActions'
import { IpcChannel } from '@shared/ipc/IpcChannel'
import type { FakeWindow } from '@tests/support/fakeWindow'
import { testApp, type TestApp } from '@tests/support/testApp'

import { IpcApiService } from '../../core/ipc/IpcApiService'
import { loggerService } from '../../core/logger'
import { MainWindowService } from '../windows/MainWindowService'
import { WindowManager } from '../windows/WindowManager'
import { WindowType } from '../windows/windowTypes'
import { actOnLinks, ProtocolService } from './ProtocolService'

vi.mock('@runtime', async (original) => {
  const { fakeWindow } = await import('@tests/support/fakeWindow')
  return { ...(await original<object>()), createWindow: fakeWindow }
})

const services = {
  DbService,
  CacheService,
  PreferenceService,
  IpcApiService,
  WindowManager,
  MainWindowService,
  ProtocolService,
}
let app: TestApp<typeof services>
const { argv } = process
let startAgain: (start: AppEvents['second-instance']) => void

const mainWindow = () => app.get('WindowManager').getWindowsByType(WindowType.Main)[0] as FakeWindow
const open = (...argv: string[]) => startAgain({ argv: ['node', 'start.js', ...argv], workingDirectory: '/' })
const pageAsks = () =>
  messages.request(mainWindow().page.messageEvent(), IpcChannel.IpcApi_Request, ['window.get_init_data'])
const events = () =>
  mainWindow()
    .page.sent.filter(([channel]) => channel === IpcChannel.IpcApi_Event)
    .map(([, ...event]) => event)
    .filter(([name]) => String(name).startsWith('navigation.'))
const opened = (to: string) => ['navigation.open_route_requested', { to }]

beforeEach(async () => {
  vi.spyOn(desktop, 'registerProgram').mockResolvedValue(true)
  vi.spyOn(runtime, 'on').mockImplementation((event, listener) => {
    if (event === 'second-instance') startAgain = listener as typeof startAgain
    return () => {}
  })
  process.argv = ['node', 'start.js', 'zentristudio://navigate/settings/provider?id=1']
  actOnLinks(linkActions)
  app = await testApp({ services })
})
afterEach(async () => {
  process.argv = argv
  vi.restoreAllMocks()
  await app.stop()
})

it('keeps links until the page listens, also while it loads anew', async () => {
  open('zentristudio://NAVIGATE/app/chat?topicId=a')
  expect(events()).toEqual([])
  await pageAsks()
  const first = [opened('/settings/provider?id=1'), opened('/app/chat?topicId=a')]
  await vi.waitFor(() => expect(events()).toEqual(first))

  mainWindow().page.events.emit('did-navigate', { url: '' })
  open('zentristudio://navigate/settings')
  expect(events()).toEqual(first)
  await pageAsks()
  await vi.waitFor(() => expect(events()).toEqual([...first, opened('/settings')]))
})

it('only comes forward when it is started again without a link', async () => {
  await pageAsks()
  await vi.waitFor(() => expect(events()).toHaveLength(1))
  mainWindow().hide()
  open('--some-switch')
  expect(mainWindow().isVisible()).toBe(true)
  expect(events()).toHaveLength(1)
})

it('opens no page that is not for others, and leaves unknown links to the pages', async () => {
  await pageAsks()
  await vi.waitFor(() => expect(events()).toHaveLength(1))
  open('zentristudio://navigate/app/file-preview?path=/etc/passwd')
  open('zentristudio://navigate//settings')
  open('zentristudio://navigate/settings/mcp/servers?protocolInstallRequestId=1')
  open('zentristudio://nutstore/callback?s=token')
  expect(events().slice(1)).toEqual([
    ['navigation.protocol_data', { url: 'zentristudio://nutstore/callback?s=token', params: { s: 'token' } }],
  ])
})

it('writes no secret of a link into the log', async () => {
  loggerService.open({ folder: app.folder, level: 'silly', consoleLevel: 'none' })
  const providers = () => Promise.reject(new Error('The import failed'))
  actOnLinks({ providers })
  await pageAsks()
  open('zentristudio://providers/api-keys?data=c2VjcmV0&v=1')
  await vi.waitFor(() => {
    const log = readdirSync(app.folder).find((name) => name.endsWith('.log'))
    expect(readFileSync(path.join(app.folder, log!), 'utf8')).toContain('providers/api-keys (with data, v)')
    expect(readFileSync(path.join(app.folder, log!), 'utf8')).not.toContain('c2VjcmV0')
  })
  loggerService.finish()
})
