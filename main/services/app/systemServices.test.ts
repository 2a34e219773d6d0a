import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'

import { messages } from '@runtime'
import { IpcChannel } from '@shared/ipc/IpcChannel'
import type { FakeWindow } from '@tests/support/fakeWindow'
import { type TestApp, testApp } from '@tests/support/testApp'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'

import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { PreferenceService } from '@main/data/PreferenceService'

import { IpcApiService } from '../../core/ipc/IpcApiService'
import { PathService } from '../../files/PathService'
import { WindowManager } from '../windows/WindowManager'
import { WindowType } from '../windows/windowTypes'
import { appService } from './appService'
import { externalAppsService } from './externalAppsService'
import { PythonService } from './PythonService'
import { StorageMonitorService } from './StorageMonitorService'

const disk = vi.hoisted(() => ({ free: 50 }))
vi.mock('node:fs/promises', async (original) => ({
  ...(await original<object>()),
  statfs: async () => ({ bsize: 1024 ** 3, bavail: disk.free, blocks: 100 }),
}))

const services = {
  DbService,
  CacheService,
  PreferenceService,
  IpcApiService,
  WindowManager,
  PythonService,
  StorageMonitorService,
  PathService,
}
let app: TestApp<typeof services>
let window: FakeWindow
beforeEach(async () => {
  disk.free = 50
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'setTimeout', 'clearTimeout', 'Date'] })
  app = await testApp({ services })
  const windows = app.get('WindowManager')
  window = windows.getWindow(windows.open(WindowType.Main)) as FakeWindow
})
afterEach(async () => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  await app.stop()
})
const ask = (channel: string, ...args: unknown[]) =>
  messages.request(window.page.messageEvent(), channel, args)

describe('Python', () => {
  const run = (...args: Parameters<PythonService['executeScript']>) => {
    const result = app.get('PythonService').executeScript(...args)
    result.catch(() => {})
    const [, request] = window.page.sent.findLast(
      ([channel]) => channel === IpcChannel.Python_ExecutionRequest,
    )!
    return { result, request: request as { id: string } }
  }
  const answer = (response: object) =>
    messages.deliver(window.page.messageEvent(), IpcChannel.Python_ExecutionResponse, [response])

  it('runs in the page, which answers each script by its id', async () => {
    const [one, two, three] = [run('print(x)', { x: 1 }), run('fail()'), run('')]
    expect(one.request).toMatchObject({ script: 'print(x)', context: { x: 1 }, timeout: 60_000 })
    answer({ id: two.request.id, error: 'NameError' })
    answer({ id: one.request.id, result: '1' })
    answer({ id: one.request.id, result: 'from a second window' })
    answer({ id: three.request.id })
    expect(await Promise.allSettled([one.result, two.result, three.result])).toMatchObject([
      { value: '1' },
      { reason: { message: 'NameError' } },
      { value: '' },
    ])
  })

  it('does not wait for ever, nor without a window', async () => {
    const { result } = run('while True: pass', {}, 1000)
    await vi.advanceTimersByTimeAsync(6000)
    await expect(result).rejects.toThrow('Python execution timed out')
    window.destroy()
    await expect(app.get('PythonService').executeScript('')).rejects.toThrow('Main window not found')
  })
})

it('warns when the disk runs full, looks more often then, and tells when there is room again', async () => {
  const warnings = () =>
    window.page.sent.flatMap(([channel, health]) =>
      channel === IpcChannel.StorageMonitor_HealthChanged ? (health as { level: string }).level : [],
    )
  await vi.waitFor(async () =>
    expect(await ask(IpcChannel.StorageMonitor_GetHealth)).toMatchObject({
      level: 'ok',
      totalBytes: 100 * 1024 ** 3,
    }),
  )
  disk.free = 0.5
  await vi.advanceTimersByTimeAsync(7_200_000)
  expect(warnings()).toEqual(['low'])
  disk.free = 2
  await vi.advanceTimersByTimeAsync(60_000)
  expect(warnings()).toEqual(['low', 'ok'])

  const stranger = {
    ...window.page.messageEvent(),
    senderFrame: { url: 'https://example.com/', parent: null },
  }
  await expect(messages.request(stranger, IpcChannel.StorageMonitor_GetHealth, [])).rejects.toThrow(
    'untrusted',
  )
})

it('knows the folders that people type', async () => {
  const home = path.join(app.folder, 'home')
  const typed = ['~/Backups', 'Backups', '"/a/../b"', ' ']
  expect(await Promise.all(typed.map((text) => ask(IpcChannel.Path_Resolve, text)))).toEqual([
    path.join(home, 'Backups'),
    path.join(home, 'Backups'),
    path.resolve('/b'),
    '',
  ])
  expect(await ask(IpcChannel.Path_IsInside, path.join(home, 'x'), home)).toBe(true)
  mkdirSync(home, { recursive: true })
  expect(await ask(IpcChannel.Path_HasWritePermission, home)).toBe(true)
  expect(await ask(IpcChannel.Path_HasWritePermission, path.join(home, 'missing'))).toBe(false)
})

describe.runIf(process.platform === 'linux')('the Linux desktop', () => {
  it('starts the program at login, until it is told not to', async () => {
    const file = path.join(app.folder, 'appData/autostart/vorelith.desktop')
    vi.stubEnv('APPIMAGE', '/home/ann/My Apps/100% $x.AppImage')
    await appService.setAppLaunchOnBoot(true)
    expect(readFileSync(file, 'utf8').split('\n')).toEqual(
      expect.arrayContaining(['[Desktop Entry]', String.raw`Exec="/home/ann/My Apps/100%% \\$x.AppImage"`]),
    )
    vi.stubEnv('APPIMAGE', undefined)
    await appService.setAppLaunchOnBoot(true)
    const command = [process.execPath, ...process.execArgv, process.argv[1]].join(' ')
    expect(readFileSync(file, 'utf8').replaceAll('"', '')).toContain(`Exec=${command}\n`)
    await appService.setAppLaunchOnBoot(false)
    await appService.setAppLaunchOnBoot(false)
    expect(existsSync(file)).toBe(false)
  })

  it('names the editors that it would open', async () => {
    vi.useRealTimers()
    const put = (name: string, content: string) => {
      mkdirSync(path.dirname(path.join(app.folder, name)), { recursive: true })
      writeFileSync(path.join(app.folder, name), content, { mode: 0o755 })
    }
    put(
      'bin/xdg-mime',
      `#!/bin/sh\necho x >> ${app.folder}/asked\n[ "$3" = x-scheme-handler/zed ] && echo zed.desktop`,
    )
    put('share/applications/zed.desktop', '[Desktop Entry]\nName=Zed\nExec="/opt/my zed/zed" %U\n')
    vi.stubEnv('PATH', `${app.folder}/bin:${process.env.PATH}`)
    vi.stubEnv('XDG_DATA_HOME', `${app.folder}/share`)
    const apps = [{ id: 'zed', name: 'Zed', protocol: 'zed://', path: '/opt/my zed/zed' }]
    expect(await externalAppsService.detectInstalledApps()).toEqual(apps)
    expect(await externalAppsService.detectInstalledApps()).toEqual(apps)
    expect(readFileSync(path.join(app.folder, 'asked'), 'utf8')).toBe('x\nx\nx\n')
  })
})
