import { existsSync, mkdtempSync, realpathSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'

import { app, dialogs, type MessageEvent, messages, type PageEvents } from '@runtime'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'

import { application } from './application'
import { LifecycleManager } from './lifecycle'
import { setRunMode } from './platform'

let folder: string

beforeEach(() => {
  folder = realpathSync(mkdtempSync(path.join(os.tmpdir(), 'application-')))
  for (const name of ['home', 'userData', 'temp'] as const) app.setPath(name, path.join(folder, name))
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  setRunMode('packaged')
  rmSync(folder, { recursive: true })
})

describe('paths', () => {
  it('are not known before the registry is initialised', async () => {
    expect(() => application.getPath('app.logs')).toThrow("'app.logs'")
    await expect(application.bootstrap(async () => {})).rejects.toThrow('initPathRegistry')
  })

  it('create the folder of a file once, never a folder in its place', () => {
    application.initPathRegistry()
    const database = application.getPath('app.database.file')
    expect(database).toBe(path.join(folder, 'userData/Data/zentri-studio.sqlite'))
    expect(existsSync(database)).toBe(false)
    expect(statSync(path.dirname(database)).isDirectory()).toBe(true)

    rmSync(path.dirname(database), { recursive: true })
    application.getPath('app.database.file')
    expect(existsSync(path.dirname(database))).toBe(false)
  })

  it.runIf(process.platform === 'linux')(
    'lead to a temporary folder of our own, also when somebody else has taken its name',
    () => {
      application.initPathRegistry()
      const usual = application.getPath('app.temp')
      expect(statSync(usual).mode & 0o077).toBe(0)

      rmSync(usual, { recursive: true })
      symlinkSync(folder, usual)
      application.initPathRegistry()
      const own = application.getPath('app.temp')
      expect([path.dirname(own), statSync(own).mode & 0o077]).toEqual([path.join(folder, 'temp'), 0])
      expect(own).not.toBe(usual)
    },
  )

  it('are given also when their folder cannot be made, and with any file name', () => {
    application.initPathRegistry()
    writeFileSync(path.join(folder, 'userData'), 'in the way')
    expect(application.getPath('feature.notes.data', 'a.md')).toBe(
      path.join(folder, 'userData/Data/Notes/a.md'),
    )
  })
})

describe('the end', () => {
  const exited = new Error('the process has ended')

  beforeEach(() => {
    vi.spyOn(app, 'exit').mockImplementation(() => {
      throw exited
    })
  })

  it.each([
    ['as it was started', {}, undefined, { execPath: undefined, args: undefined }],
    [
      'from the AppImage file',
      { APPIMAGE: '/apps/v.AppImage' },
      { args: ['--x'] },
      { execPath: '/apps/v.AppImage', args: ['--appimage-extract-and-run', '--x'] },
    ],
  ])('starts the program anew %s', async (_title, env, options, expected) => {
    for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value)
    const relaunch = vi.spyOn(app, 'relaunch').mockReturnValue()
    await expect(application.relaunch(options)).rejects.toBe(exited)
    expect(relaunch).toHaveBeenCalledWith(expected)
    expect(app.exit).toHaveBeenCalledWith(0)
  })

  it('lets the services store what they have before it starts the program anew', async () => {
    const { promise: stored, resolve } = Promise.withResolvers<void>()
    vi.spyOn(application, 'shutdown').mockReturnValue(stored)
    const relaunch = vi.spyOn(app, 'relaunch').mockReturnValue()
    const restarted = application.restart().catch((error: unknown) => error)
    await setImmediate()
    expect(relaunch).not.toHaveBeenCalled()
    resolve()
    expect(await restarted).toBe(exited)
    expect(relaunch).toHaveBeenCalledOnce()
  })

  it('asks a developer to start it again', async () => {
    setRunMode('development')
    const relaunch = vi.spyOn(app, 'relaunch').mockReturnValue()
    const box = vi.spyOn(dialogs, 'showMessageBox').mockResolvedValue({ response: 0 })
    await expect(application.relaunch()).rejects.toBe(exited)
    expect(box.mock.calls[0]?.[0].title).toBe('Manual Restart Required')
    expect(relaunch).not.toHaveBeenCalled()
  })
})

it('stays open while work holds it, also that of a page, and then ends in order', async () => {
  // An end that takes too long is forced, which would end the tests.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  vi.spyOn(process, 'on').mockReturnThis()
  vi.spyOn(app, 'whenReady').mockResolvedValue()
  const exit = vi.spyOn(app, 'exit').mockReturnValue(undefined as never)
  application.initPathRegistry()
  application.registerApplicationIpc()
  await application.bootstrap(async () => {})
  const isRefused = async (): Promise<boolean> => {
    await setImmediate() // The runtime hears a second quit only when it is done with the first.
    application.quit()
    return !application.isQuitting
  }

  const url = pathToFileURL(application.getPath('app.root', 'page.html')).href
  const listeners = new Map<keyof PageEvents, () => void>()
  const event = {
    sender: { kind: 'window', once: (name: keyof PageEvents, gone: () => void) => listeners.set(name, gone) },
    senderFrame: { url, parent: null },
  } as unknown as MessageEvent
  const ask = (channel: string, value: string) => messages.request(event, channel, [value])

  const hold = application.preventQuit('Saving')
  const pageHold = (await ask('Application_PreventQuit', 'Writing')) as string
  expect(await isRefused()).toBe(true)
  hold.dispose()
  await ask('Application_AllowQuit', 'no such hold')
  expect(await isRefused()).toBe(true)
  await ask('Application_AllowQuit', pageHold)
  await ask('Application_PreventQuit', 'Writing on')
  expect(await isRefused()).toBe(true)
  expect(exit).not.toHaveBeenCalled()

  const { promise: stopped, resolve } = Promise.withResolvers<void>()
  vi.spyOn(LifecycleManager.prototype, 'stopAll').mockReturnValue(stopped)
  listeners.get('destroyed')!()
  expect([await isRefused(), await isRefused()]).toEqual([false, false])
  await setImmediate()
  expect(exit).not.toHaveBeenCalled()
  resolve()
  await vi.waitFor(() => expect(exit).toHaveBeenCalledWith(0))
})
