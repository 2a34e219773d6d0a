import { readdirSync, readFileSync, statSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'

import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'

import { desktop } from '@runtime'

import { application } from '@main/core/application'
import { CacheService } from '@main/data/CacheService'
import { DbService } from '@main/data/db/DbService'
import { mcpServerService } from '@main/data/mcp/McpServerService'
import { testApp, type TestApp } from '@tests/support/testApp'

import { fetchWith } from '../connection/connect'
import { McpCatalogService } from '../McpCatalogService'
import { McpRuntimeService } from '../McpRuntimeService'
import { McpPackageService } from '../packages/McpPackageService'
import { startRemoteServer } from '../testing/remoteServer'

const services = { DbService, CacheService, McpPackageService, McpRuntimeService, McpCatalogService }
let app: TestApp<typeof services>
let remote: Awaited<ReturnType<typeof startRemoteServer>>

const add = (baseUrl: string, type: 'sse' | 'streamableHttp' = 'streamableHttp') =>
  mcpServerService.create({ name: 'remote', type, baseUrl, isActive: true }).id
const list = (id: string, mayAskUser = false) => app.get('McpCatalogService').refreshTools(id, { mayAskUser })
const call = (serverId: string, name = 'echo') =>
  app.get('McpRuntimeService').callTool({ serverId, name, args: { text: 'Hi' } })
const status = (id: string) => app.get('CacheService').getShared(`mcp.status.${id}`)
const answered = { content: [{ text: 'Hi' }] }

beforeEach(async () => {
  remote = await startRemoteServer()
  app = await testApp({ services })
})
afterEach(async () => {
  vi.restoreAllMocks()
  await app.stop()
  await remote[Symbol.asyncDispose]()
})

it('speaks both transports, whichever the person has chosen', async () => {
  const ids = [
    add(`${remote.origin}/mcp`),
    add(`${remote.origin}/sse`, 'sse'),
    add(`${remote.origin}/mcp`, 'sse'),
    add(`${remote.origin}/sse`),
  ]
  for (const id of ids) {
    await list(id)
    expect(await call(id)).toMatchObject(answered)
  }
  // A server that has started anew knows no session of before.
  for (const status of [404, 400] as const) {
    remote.forgetSessions(status)
    expect(await call(ids[0]!)).toMatchObject(answered)
  }
})

it.each([
  ['sse', 'sse'],
  ['streamableHttp', 'mcp'],
] as const)(
  'waits for no answer from a server that has gone, and goes on when it is back, over %s',
  async (type, path) => {
    const id = add(`${remote.origin}/${path}`, type)
    await list(id)
    await expect(call(id, 'crash')).rejects.toThrow(/Connection closed|fetch failed/)
    expect(await call(id)).toMatchObject(answered)
  },
)

const noServer = /answers at 127\.0\.0\.1:\d+ is no MCP server/
it.each([
  ['a web page', 200, 'text/html', '<h1>Welcome</h1>', noServer],
  ['no page', 404, 'text/html', '<h1>Gone</h1>', /an error: Not Found \(HTTP 404\)/],
  ['another program', 200, 'application/json', '{"jsonrpc":"2.0","id":0,"result":{}}', noServer],
])('says in words that %s answers, and does not repeat it', async (_what, status, type, body, words) => {
  const site = createServer((_request, response) =>
    response.writeHead(status, { 'content-type': type }).end(body),
  )
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void site.close())
  const { port } = site.address() as AddressInfo
  await expect(list(add(`http://127.0.0.1:${port}/`))).rejects.toThrow(words)
})

it('signs in when the person asks for it, and remembers it', async () => {
  const open = vi.spyOn(desktop, 'openExternal').mockImplementation(async (page) => {
    // Another page may call the address, too.
    const back = new URL(new URL(page).searchParams.get('redirect_uri')!)
    await fetch(`${back.href}?code=stolen&state=guessed`)
    expect((await fetch(page)).status).toBe(200)
  })
  const id = add(`${remote.origin}/private/mcp`)
  await expect(list(id)).rejects.toThrow('wants you to sign in')
  expect(status(id)).toMatchObject({ state: 'error' })
  expect(open).not.toHaveBeenCalled()

  await list(id, true)
  expect(await call(id)).toMatchObject(answered)
  const folder = application.getPath('feature.mcp.oauth')
  const [file] = readdirSync(folder)
  if (process.platform !== 'win32') expect(statSync(path.join(folder, file!)).mode & 0o777).toBe(0o600)

  expect(readFileSync(path.join(folder, file!), 'utf8')).not.toContain('token')

  await app.restart()
  remote.endTokens()
  await list(id)
  expect(await call(id)).toMatchObject(answered)
  expect(remote).toMatchObject({ signIns: 1, renewals: 1 })

  await app.get('McpRuntimeService').removeServer(id)
  expect(readdirSync(folder)).toEqual([])
})

it('signs in at a server that greets everybody, and wants to know only who uses its tools', async () => {
  vi.spyOn(desktop, 'openExternal').mockImplementation(async (page) => {
    await fetch(page)
  })
  const id = add(`${remote.origin}/half-private/mcp`)
  await expect(list(id)).rejects.toThrow('wants you to sign in')
  await list(id, true)
  expect(await call(id)).toMatchObject(answered)
  await app.restart()
  remote.endTokens()
  expect(await call(id)).toMatchObject(answered)
  expect(remote.signIns).toBe(1)
})

it('says what to do where only known programs may sign in', async () => {
  remote.knowsItsPrograms = true
  await expect(list(add(`${remote.origin}/private/mcp`), true)).rejects.toThrow('Make an access token there')
})

it('logs in where the address says how', async () => {
  remote.login = 'me:pass word'
  const address = remote.origin.replace('//', '//me:pass%20word@')
  for (const id of [add(`${address}/mcp`), add(`${address}/sse`, 'sse')]) {
    await list(id)
    expect(await call(id)).toMatchObject(answered)
  }
})

it('gives the key for a server to nobody else, and shows nothing of a sign-in that a service repeats', async () => {
  await using service = await startRemoteServer()
  remote.signInAt = service.origin
  const refused: string[] = (service.refused = [])
  vi.spyOn(desktop, 'openExternal').mockImplementation(async (page) => {
    await fetch(page)
  })
  const id = add(`${remote.origin}/private/mcp`)
  mcpServerService.update(id, { headers: { 'X-Team': 'key-of-the-team' } })
  await expect(list(id, true)).rejects.toThrow('authentication failed')
  expect(refused).toContain('authorization_code')
  expect(refused).not.toContain('key-of-the-team')
  const shown = JSON.stringify([status(id), app.get('McpRuntimeService').getServerLogs(id)])
  expect(shown).toContain('code_verifier=***')
  expect(shown).toContain('code=***')
})

it('lets no server of the outside name an address of the own network to sign in at', async () => {
  const ask = (server: string) => fetchWith(new Headers(), new URL(server))(`${remote.origin}/token`)
  await expect(ask('https://93.184.216.34/mcp')).rejects.toThrow('local or private')
  expect((await ask('http://127.0.0.1:1/mcp')).status).toBe(200)
})

it.each(['streamableHttp', 'sse'] as const)(
  'gives the headers for a server to no other one to which it passes requests on, over %s',
  async (type) => {
    let misled = 0
    const site = createServer((request, response) => {
      if (request.headers.host?.startsWith('localhost')) misled += 1
      response.writeHead(307, { location: `http://localhost:${port}/mcp` }).end()
    })
    await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
    onTestFinished(() => void site.close())
    const { port } = site.address() as AddressInfo
    const id = add(`http://127.0.0.1:${port}/mcp`, type)
    mcpServerService.update(id, { headers: { 'X-Team': 'key-of-the-team' } })
    await expect(list(id)).rejects.toThrow(`passes requests on to http://localhost:${port}/mcp. If`)
    expect(misled).toBe(0)
  },
)

it('does not wait for a person who has gone when the server is stopped', async () => {
  vi.spyOn(desktop, 'openExternal').mockResolvedValue()
  const id = add(`${remote.origin}/private/mcp`)
  const listing = list(id, true)
  listing.catch(() => {}) // It is awaited below.
  await vi.waitFor(() => expect(desktop.openExternal).toHaveBeenCalled())
  await app.get('McpRuntimeService').stopServer(id)
  await expect(listing).rejects.toThrow('stopped')
  expect(status(id)).toMatchObject({ state: 'disabled' })
})
