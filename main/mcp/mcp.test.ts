import { readFileSync } from 'node:fs'
import path from 'node:path'

import { afterEach, beforeEach, expect, it, vi } from 'vitest'

import { IpcApiService } from '@main/core/ipc/IpcApiService'
import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { mcpServerService } from '@main/data/mcp/McpServerService'
import { PreferenceService } from '@main/data/PreferenceService'
import { WindowManager } from '@main/services/windows/WindowManager'
import type { CreateMcpServer } from '@shared/data/mcp'
import { testApp, type TestApp } from '@tests/support/testApp'

import { McpCatalogService } from './McpCatalogService'
import { McpRuntimeService } from './McpRuntimeService'

const services = {
  DbService,
  CacheService,
  PreferenceService,
  IpcApiService,
  WindowManager,
  McpRuntimeService,
  McpCatalogService,
}
let app: TestApp<typeof services>
const runtime = () => app.get('McpRuntimeService')
const catalogue = () => app.get('McpCatalogService')
const status = (id: string) => app.get('CacheService').getShared(`mcp.status.${id}`)

const program = path.join(import.meta.dirname, 'testing/stdioServer.ts')
const add = (name: string, more: Partial<CreateMcpServer> = {}) =>
  mcpServerService.create({
    name,
    type: 'stdio',
    command: process.execPath,
    args: [program],
    isActive: true,
    ...more,
  }).id
const starts = (file: string) => readFileSync(file, 'utf8').trim().split('\n').map(Number)
const isRunning = (pid: number) => {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

beforeEach(async () => {
  app = await testApp({ services })
})
afterEach(() => app.stop())

it('connects a program once for all who ask, and leaves nothing of it behind', async () => {
  const file = path.join(app.folder, 'starts')
  // As npx does, the command starts another program.
  const id = add('my server', {
    command: '/bin/sh',
    args: ['-c', `"${process.execPath}" "${program}"; true`],
    env: { STARTS: file },
  })
  const [tools] = await Promise.all([catalogue().refreshTools(id), runtime().getServerVersion(id)])
  expect(tools.map((tool) => tool.id)).toContain('mcp__myServer__echo')
  expect(status(id)).toMatchObject({ state: 'connected' })
  const [pid, ...others] = starts(file)
  expect(others).toEqual([])

  // Once, though the server says it twice.
  expect(await runtime().callTool({ serverId: id, name: 'echo', args: '{"text":"Hi"}' })).toEqual({
    content: [{ type: 'text', text: 'Hi' }],
  })
  expect(await runtime().callTool({ serverId: id, name: 'measure' })).toEqual({
    content: [{ type: 'text', text: '{"degrees":21}' }],
  })
  expect(await runtime().getServerVersion(id)).toBe('1.2.3')
  expect(await runtime().listPrompts(id)).toMatchObject([{ name: 'greet', serverId: id }])
  expect(await runtime().listResources(id)).toMatchObject([{ uri: 'memo://note', serverName: 'my server' }])
  const messages = runtime()
    .getServerLogs(id)
    .map(({ message }) => message)
  expect(messages).toEqual(expect.arrayContaining(['Grüße', 'A greeting that is no message']))

  await runtime().stopServer(id)
  expect(isRunning(pid!)).toBe(false)
  expect(status(id)).toMatchObject({ state: 'disabled' })
})

it('ends calls by their time-out, and at once when somebody stops them', async () => {
  const id = add('sleeper', { timeout: 1 })
  await catalogue().refreshTools(id)
  const sleep = (callId: string) =>
    runtime().callTool({ serverId: id, name: 'sleep', args: { ms: 60_000 }, callId })
  await expect(sleep('a')).rejects.toThrow('timed out')
  mcpServerService.update(id, { timeout: 60 })
  const call = sleep('b')
  setTimeout(() => expect(runtime().abortTool('b')).toBe(true), 50)
  await expect(call).rejects.toThrow('stopped')
  expect(runtime().abortTool('b')).toBe(false)
})

it('tells plainly what is wrong, and lets no server hold up another', async () => {
  const hanging = add('hanging', { env: { HANG: '1' } })
  const missing = add('missing', { command: 'no-such-program' })
  const words = '\x1b[31mnode: No licence\x1b[39m\nRun "node --help" for more information'
  const broken = add('broken', { args: ['-e', `console.error(${JSON.stringify(words)}); process.exit(1)`] })
  const linked = add('linked', { installSource: 'protocol', isTrusted: false })
  const good = add('good')
  const hung = catalogue().warmToolsCache(hanging)
  await Promise.all([missing, broken, linked, good].map((id) => catalogue().warmToolsCache(id)))
  expect(status(hanging)).toMatchObject({ state: 'connecting' })
  expect(status(missing)).toMatchObject({
    state: 'error',
    lastError: expect.stringContaining('no-such-program'),
  })
  expect(status(broken)).toMatchObject({
    state: 'error',
    lastError: expect.stringMatching(/: node: No licence$/),
  })
  expect(status(linked)).toMatchObject({ state: 'error', lastError: expect.stringContaining('by a link') })
  expect(status(good)).toMatchObject({ state: 'connected' })
  // Stopping doesn't wait for what may never come.
  await runtime().stopServer(hanging)
  await hung
  expect(status(hanging)).toMatchObject({ state: 'disabled' })
})

it('takes what a server writes without end together, and hears its messages between', async () => {
  const chatter = 'process.stdout.write("{}\\n".repeat(100_000)); import(process.argv[1])'
  const id = add('chatterbox', { args: ['-e', chatter, program] })
  await catalogue().refreshTools(id)
  expect(status(id)).toMatchObject({ state: 'connected' })
  expect(runtime().getServerLogs(id).length).toBeLessThan(150)
})

it('shows nobody the secrets that servers repeat', async () => {
  const env = { PASS: 'team "pass" 42' }
  const refusing = add('refusing', { env })
  const broken = add('broken', {
    env,
    args: ['-e', 'console.error(process.env.PASS, "is no licence"); process.exit(1)'],
  })
  await Promise.all([refusing, broken].map((id) => catalogue().warmToolsCache(id)))
  const answer = await runtime().callTool({ serverId: refusing, name: 'refuse', args: {} })
  expect(answer).toMatchObject({ isError: true, content: [{ text: expect.stringContaining('No: ') }] })
  expect(status(broken)).toMatchObject({ lastError: expect.stringContaining('is no licence') })
  await vi.waitFor(() => expect(JSON.stringify(runtime().getServerLogs(refusing))).toContain('No: '))
  const shown = [answer, status(broken), runtime().getServerLogs(refusing), runtime().getServerLogs(broken)]
  expect(JSON.stringify(shown)).not.toMatch(/team|pass.* 42/)
})

it('knows of new tools, of switched-off ones, and of a server that has ended', async () => {
  const id = add('learner', { disabledTools: ['echo'] })
  await catalogue().refreshTools(id)
  const names = () =>
    catalogue()
      .listTools(id)
      .map(({ name }) => name)
  expect(names()).not.toContain('echo')
  const call = (name: string) => runtime().callTool({ serverId: id, name, args: { text: 'a' } })
  await expect(call('echo')).rejects.toThrow('MCP tool is disabled: echo')
  await call('learn')
  await vi.waitFor(() => expect(names()).toContain('learned'))

  await expect(call('crash')).rejects.toThrow()
  await expect(runtime().getPrompt({ serverId: id, name: 'none' })).rejects.toThrow('none')
  expect(status(id)).toMatchObject({ state: 'connected' })
  const environment = JSON.stringify(await call('environment'))
  expect(environment).toContain('PATH')
  expect(environment).not.toContain('MISE_DATA_DIR')
  mcpServerService.update(id, { isActive: false })
  await expect(call('environment')).rejects.toThrow('turned off')
})

it('is kept busy by no server that tells of new tools whenever it is asked, and starts none that was removed', async () => {
  const file = path.join(app.folder, 'asked')
  const id = add('chatterbox', { env: { ASKED: file } })
  await catalogue().refreshTools(id)
  await vi.waitFor(() => expect(starts(file).length).toBeGreaterThan(1))
  await new Promise((resolve) => setTimeout(resolve, 500))
  expect(starts(file).length).toBeLessThan(4)
  const [pid] = starts(file)
  await runtime().removeServer(id)
  expect(await runtime().listPrompts(id)).toEqual([])
  expect(new Set(starts(file))).toEqual(new Set([pid]))
  expect(isRunning(pid!)).toBe(false)
  expect(status(id)).toMatchObject({ state: 'disabled' })
})

it('never gives two tools one name', async () => {
  const ids = ['my server', 'my-server', '搜索', '天气'].map((name) => add(name))
  const lists = await Promise.all(ids.map((id) => catalogue().refreshTools(id)))
  const names = lists.flat().map((tool) => tool.id)
  expect(new Set(names).size).toBe(names.length)
  expect(names).toContain('mcp__myServer__echo')
  expect(names.every((name) => name.length <= 63)).toBe(true)
})
