import { messages } from '@runtime'
import { DefaultPreferences } from '@shared/data/preference'
import { IpcChannel } from '@shared/ipc/IpcChannel'
import { FakeWindow } from '@tests/support/fakeWindow'
import { readProfile } from '@tests/support/readProfile'
import { testApp, type TestApp } from '@tests/support/testApp'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'

import { application } from '../core/application'
import { bootConfigService } from '../core/bootConfig'
import { loggerService } from '../core/logger'
import { DbService } from './db/DbService'
import { PreferenceService } from './PreferenceService'

const services = { DbService, PreferenceService }
let app: TestApp<typeof services>
beforeEach(async () => {
  app = await testApp({ services })
})
afterEach(() => app.stop())

const preferences = () => app.get('PreferenceService')

function openPage(address = pathToFileURL(join(application.getPath('app.root'), 'index.html')).href) {
  const { page } = new FakeWindow()
  page.url = address
  const request = (channel: string, ...args: unknown[]) =>
    messages.request(page.messageEvent(), channel, args)
  return { page, request }
}

it('tells a change to the window that follows the key, and keeps it over a restart', async () => {
  const [settings, chat, other] = [openPage(), openPage(), openPage()]
  await chat.request(IpcChannel.Preference_Subscribe, ['ui.theme_mode', 'app.zoom_factor'])
  await other.request(IpcChannel.Preference_Subscribe, ['app.language'])

  await settings.request(IpcChannel.Preference_Set, 'ui.theme_mode', 'dark')
  expect(chat.page.sent).toEqual([[IpcChannel.Preference_Changed, 'ui.theme_mode', 'dark', 'default']])
  expect(other.page.sent).toEqual([])

  await settings.request(IpcChannel.Preference_Set, 'ui.theme_mode', 'dark')
  await settings.request(IpcChannel.Preference_SetMultiple, { 'ui.theme_mode': 'dark' })
  expect(chat.page.sent).toHaveLength(1)

  await app.restart()
  expect(preferences().get('ui.theme_mode')).toBe('dark')
})

it('forgets a window when it closes', async () => {
  const { page, request } = openPage()
  await request(IpcChannel.Preference_Subscribe, ['ui.theme_mode'])
  expect(preferences().getSubscriptions()).toEqual(new Map([[page.id, new Set(['ui.theme_mode'])]]))
  page.events.emit('destroyed', undefined)
  expect(preferences().getSubscriptions().size).toBe(0)
})

it('refuses pages that are not its own', async () => {
  const { request } = openPage('https://example.com/')
  for (const [channel, ...args] of [
    [IpcChannel.Preference_GetAll],
    [IpcChannel.Preference_Set, 'ui.theme_mode', 'dark'],
    [IpcChannel.Preference_Subscribe, ['ui.theme_mode']],
  ] as const) {
    await expect(request(channel, ...args)).rejects.toThrow(
      `Rejected preference request from untrusted sender: ${channel}`,
    )
  }
  expect(preferences().get('ui.theme_mode')).toBe('system')
})

it('stores a batch wholly or not at all', async () => {
  const changed = vi.fn()
  preferences().subscribeMultipleChanges(['app.zoom_factor', 'app.user.name'], changed)
  await expect(
    preferences().setMultiple({ 'app.zoom_factor': 1.5, 'app.user.name': null as never }),
  ).rejects.toThrow('Preference app.user.name not found in cache or value is undefined or null')
  expect(preferences().get('app.zoom_factor')).toBe(1)
  expect(changed).not.toHaveBeenCalled()

  await preferences().setMultiple({ 'app.zoom_factor': 1.5, 'app.user.name': 'Ada' })
  expect(changed.mock.calls).toEqual([
    ['app.zoom_factor', 1.5, 1],
    ['app.user.name', 'Ada', ''],
  ])
  await expect(preferences().set('no.such.key' as 'app.user.name', 'x')).rejects.toThrow('not found in cache')
})

it('reaches the public part of the boot configuration under its prefix', async () => {
  const key = 'BootConfig.app.disable_hardware_acceleration'
  const changed = vi.fn()
  preferences().subscribeChange(key, changed)
  await preferences().set(key, true)
  expect(bootConfigService.get('app.disable_hardware_acceleration')).toBe(true)
  expect(changed).toHaveBeenCalledExactlyOnceWith(true, false)

  expect(Object.keys(preferences().getAll()).filter((name) => name.startsWith('BootConfig.'))).toEqual([
    key,
    'BootConfig.app.user_data_path',
  ])
  for (const hidden of ['BootConfig.temp.user_data_relocation', 'BootConfig.toString']) {
    expect(() => preferences().get(hidden as typeof key)).toThrow(
      `Preference key "${hidden}" is not accessible via the unified preference API`,
    )
  }
})

it('stores a null and a default that was set again', async () => {
  await preferences().set('chat.default_model_id', 'a::b')
  await preferences().set('chat.default_model_id', null)
  await preferences().set('topic.tab.show', false)
  await preferences().set('topic.tab.show', true)
  await app.restart()
  expect(preferences().getAll()).toMatchObject(DefaultPreferences.default)
})

it('loses no more than the one value that is damaged', async () => {
  await preferences().setMultiple({ 'app.user.name': 'Ada', 'app.zoom_factor': 1.5 })
  const { $client } = app.get('DbService').getDb()
  $client.exec(`UPDATE preference SET value = '"Ad' WHERE key = 'app.user.name'`)
  await app.restart()
  expect(preferences().getAll()).toMatchObject({ 'app.user.name': '', 'app.zoom_factor': 1.5 })
  await preferences().set('app.user.name', 'Ada')
  await app.restart()
  expect(preferences().get('app.user.name')).toBe('Ada')
})

it('lets no file of the profile show a secret', async () => {
  const secret = 'hunter2-hunter2-hunter2'
  loggerService.open({ folder: join(app.folder, 'logs'), level: 'silly', consoleLevel: 'none' })
  await preferences().set('data.backup.webdav.pass', secret)
  await preferences().set('chat.web_search.provider_overrides', { tavily: { apiKeys: [secret] } })
  await preferences().set('app.user.name', 'visible-name')
  expect(readProfile(app.folder)).toContain('visible-name')
  expect(readProfile(app.folder)).not.toContain(secret)
  await app.restart()
  expect(readProfile(app.folder)).not.toContain(secret)
  expect(preferences().get('data.backup.webdav.pass')).toBe(secret)
  expect(preferences().getAll()['chat.web_search.provider_overrides']).toEqual({
    tavily: { apiKeys: [secret] },
  })
})
