import { EventEmitter } from 'node:events'

import { IpcChannel } from '@shared/ipc/channels'
import { isSafeExternalUrl, whyUnsafeExternalUrl } from '@shared/utils/externalUrl'
import { beforeEach, expect, it, vi } from 'vitest'

import { createApi } from './api'
import { createPageRuntime, earlyPageOf } from './pageRuntime'

let arriving: EventEmitter
const invoke = vi.fn(async () => undefined as never)
const channels = {
  invoke,
  send: vi.fn(),
  on(channel: string, listener: (...args: never[]) => void) {
    arriving.on(channel, listener)
    return () => arriving.off(channel, listener)
  },
}

beforeEach(() => {
  arriving = new EventEmitter()
  vi.clearAllMocks()
})

it('hears only events of exactly the asked name, each subscription for itself', () => {
  const heard: unknown[] = []
  const api = createApi(channels)
  const listen = (label: string) =>
    api.ipcApi.on('window.maximized_changed', (payload) => heard.push([label, payload]))
  const stopFirst = listen('first')
  listen('second')
  const push = (name: string, payload: unknown) => arriving.emit(IpcChannel.IpcApi_Event, name, payload)
  push('window.maximized', 1)
  push('window.maximized_changed.again', 2)
  push('window.maximized_changed', true)
  stopFirst()
  push('window.maximized_changed', false)
  expect(heard).toEqual([
    ['first', true],
    ['second', true],
    ['second', false],
  ])
})

it('hands out no address that could start a local program', async () => {
  const { openExternal } = createApi(channels)
  const refusals = {
    'file:///etc/passwd': 'Blocked openExternal for untrusted URL scheme: file:',
    'data:text/html,hi': 'Blocked openExternal for untrusted URL scheme: data:',
    'vscode://evil.extension/run': 'Blocked openExternal for untrusted URL scheme: vscode:',
    'not an address': 'Blocked openExternal for invalid URL',
  }
  for (const [url, message] of Object.entries(refusals))
    await expect(openExternal(url)).rejects.toThrow(message)
  expect(invoke).not.toHaveBeenCalled()

  await openExternal('https://example.com/')
  expect(invoke).toHaveBeenCalledExactlyOnceWith(IpcChannel.Shell_OpenExternal, 'https://example.com/')
  for (const url of ['mailto:a@b.c', 'obsidian://open', 'zed://file/home/a.ts']) {
    expect(isSafeExternalUrl(url)).toBe(true)
  }
  const settings = 'x-apple.systempreferences:com.apple.preference.security'
  expect([whyUnsafeExternalUrl(settings, true), whyUnsafeExternalUrl(settings, false)]).toEqual([
    null,
    'Blocked openExternal for untrusted URL scheme: x-apple.systempreferences:',
  ])
})

it('keeps every page to its own channels', async () => {
  const runtimeOf = (pathname: string) =>
    createPageRuntime(channels, { platform: 'linux', env: {} }, earlyPageOf(pathname)).ipc
  const main = runtimeOf('/renderer/windows/main/index.html')
  const relocation = runtimeOf('/renderer/windows/relocation/index.html')
  await expect(main.invoke(IpcChannel.Preference_GetAll)).rejects.toThrow('no channel "Preference_GetAll"')
  await expect(main.invoke('relocation:Restart')).rejects.toThrow('no channel')
  await expect(relocation.invoke('migration:Retry')).rejects.toThrow('no channel')
  await relocation.invoke('relocation:Restart')
  expect(invoke).toHaveBeenCalledExactlyOnceWith('relocation:Restart')

  const listener = vi.fn()
  main.on(IpcChannel.BackupProgress, listener)
  arriving.emit(IpcChannel.BackupProgress, { progress: 5 })
  main.removeListener(IpcChannel.BackupProgress, listener)
  arriving.emit(IpcChannel.BackupProgress, { progress: 6 })
  expect(listener.mock.calls).toEqual([[{}, { progress: 5 }]])
})
