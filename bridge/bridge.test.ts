import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'

import { createWindow, messages, type Page } from '@runtime'
import { startRuntime } from '@runtime/fixtures/runtime'
import { IpcChannel } from '@shared/ipc/IpcChannel'
import { isSafeExternalUrl, whyUnsafeExternalUrl } from '@shared/utils/externalUrl'
import { build } from 'vite'
import { beforeAll, expect, it } from 'vitest'

const folder = mkdtempSync(path.join(os.tmpdir(), 'bridge-test-'))
const pages: Record<string, Page> = {}

/** The built bridge in real pages, where the runtime puts it. */
beforeAll(async () => {
  const built = build({ configFile: 'vite.bridge.config.ts', logLevel: 'warn', build: { outDir: folder } })
  const pagesRoot = path.join(folder, 'pages')
  const environment = { NODE_ENV: 'production', ZS_DIAGNOSTICS: '1', SECRET: 'hush' }
  await Promise.all([built, startRuntime({ pagesRoot, environment })])
  for (const name of ['main', 'relocation']) {
    const file = path.join(pagesRoot, 'windows', name, 'index.html')
    mkdirSync(path.dirname(file), { recursive: true })
    writeFileSync(file, `<title>${name}</title>`)
    pages[name] = createWindow({ webPreferences: { bridge: path.join(folder, 'index.js') } }).page
    await pages[name].loadFile(file)
  }
  return () => rmSync(folder, { recursive: true, force: true })
})

/** Runs in the page; a refusal comes back as its message. */
const run = (page: string, source: string) =>
  pages[page]!.executeScript(`Promise.resolve().then(() => ${source}).catch((error) => error.message)`)

it('hears only events of exactly the asked name, each subscription for itself', async () => {
  await run(
    'main',
    `{
      window.heard = []
      const listen = (label) => api.ipcApi.on('ai.chunk', (payload) => heard.push(label + payload))
      window.stopFirst = listen('a')
      listen('b')
    }`,
  )
  const push = (name: string, payload: number) => pages.main!.send(IpcChannel.IpcApi_Event, name, payload)
  push('ai', 1)
  push('ai.chunk.more', 2)
  push('ai.chunk', 3)
  await expect.poll(() => run('main', 'heard')).toEqual(['a3', 'b3'])
  await run('main', 'stopFirst()')
  push('ai.chunk', 4)
  await expect.poll(() => run('main', 'heard')).toEqual(['a3', 'b3', 'b4'])
})

it('hands out no address that could start a local program', async () => {
  const opened: string[] = []
  messages.handle(IpcChannel.Shell_OpenExternal, (_event, url: string) => void opened.push(url))
  const refusals = {
    'file:///etc/passwd': 'Blocked openExternal for untrusted URL scheme: file:',
    'data:text/html,hi': 'Blocked openExternal for untrusted URL scheme: data:',
    'vscode://evil.extension/run': 'Blocked openExternal for untrusted URL scheme: vscode:',
    'not an address': 'Blocked openExternal for invalid URL',
  }
  for (const [url, message] of Object.entries(refusals)) {
    expect(await run('main', `api.openExternal(${JSON.stringify(url)})`)).toBe(message)
  }
  expect(opened).toEqual([])
  await run('main', `api.shell.openExternal('https://example.com/')`)
  expect(opened).toEqual(['https://example.com/'])

  expect(['mailto:a@b.c', 'obsidian://open', 'zed://file/home/a.ts'].every(isSafeExternalUrl)).toBe(true)
  const settings = 'x-apple.systempreferences:com.apple.preference.security'
  expect([whyUnsafeExternalUrl(settings, true), whyUnsafeExternalUrl(settings, false)]).toEqual([
    null,
    'Blocked openExternal for untrusted URL scheme: x-apple.systempreferences:',
  ])
})

it('gives every page its own channels and nothing of the environment but two values', async () => {
  messages.handle('relocation:GetProgress', () => 'half')
  messages.handle(IpcChannel.Preference_GetAll, () => 'all')
  const ask = (page: string, channel: string) => run(page, `runtime.ipc.invoke('${channel}')`)
  expect(await run('main', 'api.preference.getAll()')).toBe('all')
  expect(await ask('main', 'Preference_GetAll')).toBe('This page has no channel "Preference_GetAll"')
  expect(await ask('main', 'relocation:GetProgress')).toContain('no channel')
  expect(await ask('relocation', 'relocation:GetProgress')).toBe('half')
  expect(await ask('relocation', 'migration:Retry')).toContain('no channel')
  expect(await run('relocation', '[typeof api, typeof pageTransport]')).toEqual(['undefined', 'undefined'])
  expect(await run('main', 'runtime.process')).toEqual({
    platform: process.platform,
    env: { NODE_ENV: 'production', ZS_DIAGNOSTICS: '1' },
  })
})
