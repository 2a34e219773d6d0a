import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import http, { type IncomingMessage } from 'node:http'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as delay } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'

import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { WebSocket, WebSocketServer } from 'ws'

import { startHttpProxy, startSocksProxy } from '../fixtures/proxies'
import { connectThrough } from './tunnel'
import { pageServer, setErrorHook } from '../index'
import type { MessageEvent, Page } from '../types'
import type { Visitor } from './pageConnection'
import { type Gate, openGate } from './gate'

const folder = mkdtempSync(path.join(os.tmpdir(), 'gate-test-'))
const inFolder = (name: string) => path.join(folder, name)
let gate: Gate
let page: ReturnType<Gate['admit']>

const event: MessageEvent = { sender: { id: 7 } as Page, senderFrame: null }
const visitor: Visitor = {
  event: () => event,
  onArrival() {},
  onState() {},
  onLeave() {},
  allowsWindow: ({ url }) => url.startsWith('https://login.'),
}

interface Request {
  method?: string
  headers?: Record<string, string>
  body?: string
  /** Another program on this machine, which doesn't know the browser's credential. */
  isStranger?: boolean
}

/** The browser takes the server for its proxy. */
function proxied(url: string) {
  const { username, password } = gate.credential
  const proof = `Basic ${Buffer.from(`${username}:${password}`).toString('base64')}`
  return { port: gate.port, path: url, headers: { 'Proxy-Authorization': proof } }
}

/** Asks the server as the browser does. */
async function ask(url: string, { method, headers, body, isStranger }: Request = {}) {
  const answer = await new Promise<IncomingMessage>((resolve, reject) => {
    const options = proxied(url)
    const proof = isStranger ? {} : options.headers
    http
      .request({ ...options, method, headers: { ...proof, ...headers } }, resolve)
      .on('error', reject)
      .end(body)
  })
  return { status: answer.statusCode, headers: answer.headers, text: await text(answer) }
}

beforeAll(async () => {
  writeFileSync(inFolder('index.html'), `<script>go()</script><script src="a.js"></script>`)
  writeFileSync(inFolder('letters.txt'), 'abcdefghij')
  writeFileSync(inFolder('ä b#c.svg'), '<svg/>')
  gate = await openGate({ name: 'My App', pagesRoot: folder })
  page = gate.admit(visitor)
})
afterAll(() => {
  gate.close()
  rmSync(folder, { recursive: true })
})
beforeEach(() => {
  pageServer.setFileGuard((file) => file.startsWith(folder))
  pageServer.setProxyRoute(() => 'direct')
})

const fileAddress = (name: string) =>
  `${page.guarded}/file${pathToFileURL(inFolder(name)).href.slice('file://'.length)}`

it('serves the built pages, with scripts from their own origin and those that were built in', async () => {
  const { status, headers } = await ask('http://my-app.localhost/index.html')
  expect(status).toBe(200)
  expect(headers['content-security-policy']).toContain(
    "script-src 'self' 'wasm-unsafe-eval' 'sha256-5KYv+PUboo5h+0+YAtGRPbwv5d/QxzHslP4YGnUaxRw=';",
  )
  const again = await ask('http://my-app.localhost/index.html', {
    headers: { 'If-None-Match': headers.etag! },
  })
  expect(again.status).toBe(304)
})

it.each(['/nowhere.html', '/..%2f..%2fetc/passwd', '/%00', '/%E0%A4%A'])(
  'has no page %s',
  async (address) => {
    expect((await ask(`http://my-app.localhost${address}`)).status).toBe(404)
  },
)

it('refuses other programs, whatever they know', async () => {
  const stolen = fileAddress('letters.txt')
  for (const address of [
    '/',
    '/index.html',
    'http://my-app.localhost/index.html',
    stolen,
    'http://example.com/',
  ]) {
    expect((await ask(address, { isStranger: true })).status).toBe(407)
  }
  const wrong = { 'Proxy-Authorization': `Basic ${Buffer.from('browser:guess').toString('base64')}` }
  expect((await ask(stolen, { isStranger: true, headers: wrong })).status).toBe(407)
  const tunnel = await new Promise<IncomingMessage>((resolve) => {
    const request = http.request({ port: gate.port, method: 'CONNECT', path: 'my-app.localhost:80' })
    request.on('connect', resolve).end()
  })
  expect(tunnel.statusCode).toBe(407)
})

it('leads the browser to no home of its own', async () => {
  expect((await ask('http://update.googleapis.com/service/update2/json')).status).toBe(403)
})

it('refuses pages without a token, and frames and sites that have got hold of one', async () => {
  const refusals: [address: string, headers: Record<string, string>][] = [
    ['http://my-app.localhost/-/guess/file/etc/passwd', {}],
    [fileAddress('letters.txt'), { 'Sec-Fetch-Site': 'cross-site' }],
    [fileAddress('letters.txt'), { Origin: 'null' }],
    [`${page.guarded}/bytes/x`, { Origin: 'https://evil.example' }],
  ]
  for (const [address, headers] of refusals) expect((await ask(address, { headers })).status).toBe(403)
})

it('answers with the asked part of a file', async () => {
  const part = async (range: string) => {
    const {
      status,
      headers,
      text: content,
    } = await ask(fileAddress('letters.txt'), { headers: { Range: range } })
    return [status, headers['content-range'], content]
  }
  expect(await part('bytes=2-4')).toEqual([206, 'bytes 2-4/10', 'cde'])
  expect(await part('bytes=8-99')).toEqual([206, 'bytes 8-9/10', 'ij'])
  expect(await part('bytes=-3')).toEqual([206, 'bytes 7-9/10', 'hij'])
  expect(await part('bytes=10-')).toEqual([416, 'bytes */10', ''])
  expect(await part('lines=1-2')).toEqual([200, undefined, 'abcdefghij'])
})

it('lets pages read only the files that the application names, and runs none of them', async () => {
  const { status, headers } = await ask(fileAddress('ä b#c.svg'))
  expect([status, headers['content-type']]).toEqual([200, 'image/svg+xml'])
  expect(headers['content-security-policy']).toMatch(/^sandbox;/)
  expect((await ask(`${page.guarded}/file${pathToFileURL('/etc/passwd').pathname}`)).status).toBe(403)
  expect((await ask(fileAddress('../../etc/passwd'))).status).toBe(403)
  pageServer.setFileGuard(() => false)
  expect((await ask(fileAddress('letters.txt'))).status).toBe(403)
})

it("tells of a failure without the page's token", async () => {
  const report = vi.fn()
  setErrorHook(report)
  pageServer.setFileGuard(() => {
    throw new Error('Guard failed')
  })
  await expect(ask(fileAddress('letters.txt'))).rejects.toThrow('hang up')
  const [, doing] = report.mock.calls[0]!
  expect(doing).toMatch(/^answering file\/.*letters\.txt$/)
})

it('hands bytes to the application and back, and says who sends them', async () => {
  const stop = pageServer.handleBytes(
    'upload',
    async ({ event: sender, method, path: place, query, body }) => ({
      status: 201,
      headers: { 'Content-Type': 'text/plain' },
      body: [sender.sender.id, method, place, query.get('as'), await text(body)].join('|'),
    }),
  )
  const address = `${page.guarded}/bytes/upload/a%20b/c?as=copy`
  const answer = await ask(address, { method: 'PUT', body: 'content' })
  expect([answer.status, answer.text]).toEqual([201, '7|PUT|a b/c|copy|content'])
  stop()
  expect((await ask(address)).status).toBe(404)
})

it('decides about a new window before it opens', async () => {
  const open = (url: string) => ask(`${page.guarded}/open?url=${encodeURIComponent(url)}`, { method: 'POST' })
  expect((await open('https://login.example/')).text).toBe('allow')
  expect((await open('https://example.com/')).text).toBe('deny')
})

it('reaches the network straight and through each kind of proxy, as the application decides', async () => {
  const site = http.createServer(async (request, response) =>
    response.end(
      [request.url, request.headers.host, request.headers['proxy-authorization'], await text(request)].join(
        '|',
      ),
    ),
  )
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  const host = `127.0.0.1:${(site.address() as AddressInfo).port}`
  const [plain, socks] = [await startHttpProxy(), await startSocksProxy()]
  for (const route of ['direct', plain.url, socks.url, socks.url.replace('socks5', 'socks4')]) {
    pageServer.setProxyRoute(() => route)
    const { text: answer } = await ask(`http://${host}/a?b`, {
      method: 'POST',
      body: 'c',
      headers: { Host: host },
    })
    expect(answer).toBe(`/a?b|${host}||c`)
    expect(await askThroughTunnel(host)).toContain('/tunnelled')
  }
  expect(plain.visited).toEqual([`http://${host}/a?b`, host])
  expect(socks.visited).toEqual([host, host, host, host])
  pageServer.setProxyRoute(() => 'socks5://127.0.0.1:9')
  await expect(ask(`http://${host}/`)).rejects.toThrow('socket hang up')
  for (const server of [site, plain, socks]) server.close()
})

it('names to a SOCKS proxy no other host than the one that is meant', async () => {
  const socks = await startSocksProxy()
  // Of which a careless request would name the beginning alone.
  const host = `127.0.0.1${'a'.repeat(256)}`
  await expect(connectThrough(socks.url, host, 443)).rejects.toThrow('too long')
  expect(socks.visited).toEqual([])
  socks.close()
})

it('ends what leads another way than the application has decided since', async () => {
  const site = createServer((socket) => socket.pipe(socket))
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  const host = `127.0.0.1:${(site.address() as AddressInfo).port}`
  const proxy = await startHttpProxy()
  pageServer.setProxyRoute(() => proxy.url)
  const tunnel = await openTunnel(host)
  const say = async (words: string) => {
    tunnel.write(words)
    return String(await once(tunnel, 'data'))
  }
  expect(await say('one')).toBe('one')
  gate.reroute()
  expect(await say('two')).toBe('two')
  pageServer.setProxyRoute(() => 'direct')
  gate.reroute()
  await once(tunnel, 'close')
  for (const server of [site, proxy]) server.close()
})

it('gives up what a page no longer waits for, also before the first word of the answer', async () => {
  const site = http.createServer()
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  const asked = once(site, 'request') as Promise<[IncomingMessage]>
  const request = http.request(proxied(`http://127.0.0.1:${(site.address() as AddressInfo).port}/slow`))
  request.on('error', () => {}).end()
  const { socket } = (await asked)[0]
  request.destroy()
  await once(socket, 'close')
  site.close()
})

/** As the browser speaks to hosts whose traffic is encrypted, and over all WebSockets. */
async function openTunnel(host: string): Promise<Socket> {
  const request = http.request({ ...proxied(host), method: 'CONNECT' }).end()
  return new Promise((resolve) => request.on('connect', (_response, socket: Socket) => resolve(socket)))
}

async function askThroughTunnel(host: string): Promise<string> {
  const socket = await openTunnel(host)
  socket.write(`GET /tunnelled HTTP/1.1\r\nHost: ${host}\r\nConnection: close\r\n\r\n`)
  return text(socket)
}

it.each([
  ['names no real address', '//', false],
  ['is gone before it hears the answer', '/-/guess/messages', true],
])('outlives a foreign page that %s', async (_what, address, isGone) => {
  const failures: Error[] = []
  const note = (error: Error) => failures.push(error)
  process.on('uncaughtExceptionMonitor', note)
  const socket = await openTunnel('my-app.localhost:80')
  const head = [`GET ${address} HTTP/1.1`, 'Host: x', 'Connection: Upgrade', 'Upgrade: websocket']
  socket.write(`${head.join('\r\n')}\r\n\r\n`)
  if (isGone) socket.resetAndDestroy()
  else expect(await text(socket)).toMatch(/^HTTP\/1.1 403 /)
  await delay(50)
  process.off('uncaughtExceptionMonitor', note)
  expect(failures).toEqual([])
})

it('shows live pages of the development server, which keeps its own line to them', async () => {
  const developing = http.createServer((request, response) =>
    response.end(`live ${request.url} ${request.headers.host}`),
  )
  new WebSocketServer({ server: developing }).on('connection', (socket) => socket.send('update'))
  await new Promise<void>((resolve) => developing.listen(0, '127.0.0.1', resolve))
  const host = `127.0.0.1:${(developing.address() as AddressInfo).port}`
  const live = await openGate({ name: 'My App', pagesRoot: folder, devServer: `http://${host}/` })
  const built = gate
  gate = live
  expect((await ask('http://my-app.localhost/windows/main/?t=1')).text).toBe(
    `live /windows/main/?t=1 ${host}`,
  )
  expect(live.addresses.toBrowser(`http://${host}/a/b`)).toBe('http://my-app.localhost/a/b')
  expect(live.addresses.toApplication('http://my-app.localhost/a/b')).toBe(`http://${host}/a/b`)
  const socket = await openTunnel('my-app.localhost:80')
  const line = new WebSocket('ws://my-app.localhost/?token=1', { createConnection: () => socket })
  const [update] = (await once(line, 'message')) as [Buffer]
  expect(update.toString()).toBe('update')
  gate = built
  live.close()
  developing.close()
  developing.closeAllConnections()
})
