import { afterEach, beforeEach, expect, it, vi } from 'vitest'

import { type GlobalShortcut, messages, type ShortcutAnswer } from '@runtime'

import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { PreferenceService } from '@main/data/PreferenceService'
import { IpcChannel } from '@shared/ipc/IpcChannel'
import type { FakeWindow } from '@tests/support/fakeWindow'
import { testApp, type TestApp } from '@tests/support/testApp'

import { IpcApiService } from '../../core/ipc/IpcApiService'
import { ProtocolService } from '../protocol/ProtocolService'
import { MainWindowService } from '../windows/MainWindowService'
import { WindowManager } from '../windows/WindowManager'
import { WindowType } from '../windows/windowTypes'
import { CommandService } from './CommandService'
import { ShortcutService } from './ShortcutService'

/** The desktop: it gives every key but those that another program has. */
const desktop = vi.hoisted(() => ({ asked: [] as (readonly GlobalShortcut[])[], taken: '' }))

vi.mock('@runtime', async (original) => {
  const set = async (shortcuts: readonly GlobalShortcut[]) => {
    desktop.asked.push(shortcuts)
    const answer = (accelerator: string): ShortcutAnswer => ({
      state: accelerator === desktop.taken ? 'refused' : 'active',
    })
    return new Map(shortcuts.map(({ id, accelerator }) => [id, answer(accelerator)]))
  }
  return { ...(await original<object>()), globalShortcuts: { set } }
})

const services = {
  DbService,
  CacheService,
  PreferenceService,
  IpcApiService,
  WindowManager,
  MainWindowService,
  CommandService,
  ProtocolService,
  ShortcutService,
}
let app: TestApp<typeof services>
const mainWindow = () => app.get('WindowManager').getWindowsByType(WindowType.Main)[0] as FakeWindow
const setRecording = (isRecording: boolean) =>
  messages.request(mainWindow().page.messageEvent(), IpcChannel.IpcApi_Request, [
    'command.set_recording',
    isRecording,
  ])
const bind = (...binding: string[]) =>
  app.get('PreferenceService').set('shortcut.app.window.show', { binding, enabled: true })
const held = () => desktop.asked.at(-1)?.map(({ accelerator }) => accelerator)

beforeEach(async () => {
  Object.assign(desktop, { asked: [], taken: '' })
  app = await testApp({ services })
})
afterEach(() => app.stop())

it('asks the desktop only for what works everywhere, and follows the settings', async () => {
  expect(desktop.asked).toEqual([])
  await bind('Alt', 'V')
  await vi.waitFor(() => expect(held()).toEqual(['Alt+V']))
  mainWindow().hide()
  desktop.asked.at(-1)![0]!.onPressed()
  await vi.waitFor(() => expect(mainWindow().isVisible()).toBe(true))

  await app
    .get('PreferenceService')
    .set('shortcut.app.window.show', { binding: ['Alt', 'V'], enabled: false })
  await vi.waitFor(() => expect(held()).toEqual([]))
})

it('tells which keys another program has', async () => {
  desktop.taken = 'Alt+V'
  const states = () => app.get('CacheService').getShared('shortcut.global_states')
  await bind('Alt', 'V')
  await vi.waitFor(() => expect(states()).toEqual({ 'app.window.show': { state: 'refused' } }))
  await bind('Alt', 'W')
  await vi.waitFor(() => expect(states()).toEqual({ 'app.window.show': { state: 'active' } }))
})

it('leaves all keys to a page that records some, for as long as it is there', async () => {
  await bind('Alt', 'V')
  await vi.waitFor(() => expect(held()).toEqual(['Alt+V']))
  await setRecording(true)
  await vi.waitFor(() => expect(held()).toEqual([]))
  await setRecording(false)
  await vi.waitFor(() => expect(held()).toEqual(['Alt+V']))

  await setRecording(true)
  await vi.waitFor(() => expect(held()).toEqual([]))
  mainWindow().page.events.emit('did-finish-load', undefined)
  await vi.waitFor(() => expect(held()).toEqual(['Alt+V']))
})
