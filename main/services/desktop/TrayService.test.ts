import { afterEach, beforeEach, expect, it, vi } from 'vitest'

import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { PreferenceService } from '@main/data/PreferenceService'
import type { FakeWindow } from '@tests/support/fakeWindow'
import { testApp, type TestApp } from '@tests/support/testApp'

import { application } from '../../core/application'
import { isLinux } from '../../core/platform'
import { IpcApiService } from '../../core/ipc/IpcApiService'
import { CommandService } from '../command/CommandService'
import { MainWindowService } from '../windows/MainWindowService'
import { WindowManager } from '../windows/WindowManager'
import { WindowType } from '../windows/windowTypes'
import { TrayService } from './TrayService'

/** The desktop's panel: it shows the icon or doesn't, and tells. */
const panel = vi.hoisted(() => ({ isThere: true, onChanged: () => {} }))

vi.mock('@runtime', async (original) => {
  const { fakeWindow } = await import('@tests/support/fakeWindow')
  const createTray = () => ({
    get isShown() {
      return panel.isThere
    },
    settled: Promise.resolve(),
    onShownChanged: (listener: () => void) => void (panel.onChanged = listener),
    setMenu() {},
    remove() {},
  })
  return { ...(await original<object>()), createWindow: fakeWindow, createTray }
})

const services = {
  DbService,
  CacheService,
  PreferenceService,
  IpcApiService,
  WindowManager,
  MainWindowService,
  CommandService,
  TrayService,
}
let app: TestApp<typeof services>
const mainWindow = () => app.get('WindowManager').getWindowsByType(WindowType.Main)[0] as FakeWindow
const setPanel = (isThere: boolean) => {
  panel.isThere = isThere
  panel.onChanged()
}

beforeEach(async () => {
  panel.isThere = true
  app = await testApp({ services })
  await app.get('PreferenceService').set('app.tray.on_close', true)
})
afterEach(async () => {
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  await app.stop()
})

it('hides a closed window only behind an icon that is there', () => {
  const quit = vi.spyOn(application, 'quit').mockImplementation(() => {})
  mainWindow().close()
  expect(mainWindow().isVisible()).toBe(false)
  setPanel(false)
  expect(mainWindow().isVisible()).toBe(true)
  expect(quit).not.toHaveBeenCalled()
  mainWindow().close()
  expect(quit).toHaveBeenCalledOnce()
})

it('starts hidden where there is an icon, and in sight elsewhere', async () => {
  await app.get('PreferenceService').set('app.tray.on_launch', true)
  await app.restart()
  expect(mainWindow().isVisible()).toBe(false)
  panel.isThere = false
  await app.restart()
  await vi.waitFor(() => expect(mainWindow().isVisible()).toBe(true))
})

it.runIf(isLinux)(
  'hides no window on Wayland, which would not give it back, but opens a new one',
  async () => {
    vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0')
    const quit = vi.spyOn(application, 'quit').mockImplementation(() => {})
    const service = () => app.get('MainWindowService')
    mainWindow().close()
    expect(mainWindow()).toBeUndefined()
    service().toggleMainWindow()
    expect(mainWindow().isVisible()).toBe(true)
    await app.get('PreferenceService').set('app.tray.on_close', false)
    mainWindow().focus()
    service().toggleMainWindow()
    expect([mainWindow(), quit.mock.calls]).toEqual([undefined, []])

    await app.get('PreferenceService').set('app.tray.on_launch', true)
    await app.restart()
    expect(mainWindow()).toBeUndefined()
    service().showMainWindow()
    expect(mainWindow().isVisible()).toBe(true)
  },
)
