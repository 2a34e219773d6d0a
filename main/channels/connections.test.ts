import { createServer } from 'node:http'
import type { AddressInfo, Socket } from 'node:net'

import { getGlobalDispatcher, ProxyAgent, setGlobalDispatcher } from 'undici'
import { expect, it, onTestFinished, vi } from 'vitest'
import { type ServerOptions, type WebSocket as ServerSocket, WebSocketServer } from 'ws'

import { holdSocket } from './holdSocket'
import { keepConnected, RefusedError } from './keepConnected'
import { platformFetch } from './platformFetch'
import { timing } from './timing'

const log = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() }

function shortenPauses() {
  const { reconnectMs } = timing
  timing.reconnectMs = [1]
  onTestFinished(() => void (timing.reconnectMs = reconnectMs))
}

/** A place to connect to, for the length of a test. */
async function startSockets(options?: ServerOptions) {
  shortenPauses()
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1', ...options })
  onTestFinished(() => server.close())
  await new Promise((resolve) => server.once('listening', resolve))
  return { server, url: `ws://127.0.0.1:${(server.address() as AddressInfo).port}` }
}

it('holds one socket after the other, however often they break, until the key is refused', async () => {
  const { server, url } = await startSockets()
  let most = 0
  let count = 0
  const breaks: ((socket: ServerSocket) => void)[] = [
    (socket) => socket.close(4000),
    (socket) => socket.terminate(),
    (socket) => socket.send('no JSON'),
  ]
  server.on('connection', (socket) => {
    most = Math.max(most, [...server.clients].filter((other) => other.readyState === other.OPEN).length)
    socket.send(JSON.stringify({ hello: count }))
    breaks[count % 3]!(socket)
    count += 1
  })
  const { signal } = new AbortController()
  const onLost = vi.fn()
  const hold = async (connected: () => void) => {
    if (count === 200) throw new RefusedError('Wrong key')
    const { code } = await holdSocket<{ hello: number }>(url, signal, () => connected())
    throw new Error(`Closed with ${code}`)
  }
  await keepConnected({ signal, log, hold, onLost })
  expect(count).toBe(200)
  expect(most).toBe(1)
  expect(onLost).toHaveBeenLastCalledWith('Wrong key')
  expect(log.error).toHaveBeenCalledTimes(1)
})

it('gives up a line on which nobody answers, and no other', async () => {
  const { signal } = new AbortController()
  const hold = (url: string, pingEveryMs: number) => holdSocket(url, signal, () => {}, { pingEveryMs })
  const dead = await startSockets({ autoPong: false })
  expect(await hold(dead.url, 20)).toMatchObject({ code: 1000 })
  const living = await startSockets()
  let count = 0
  living.server.on('connection', (socket) =>
    socket.on('ping', () => {
      count += 1
      if (count === 5) socket.close(4001)
    }),
  )
  expect(await hold(living.url, 200)).toMatchObject({ code: 4001 })
})

it('delivers an answer once, as soon as proxy and platform let it through, and takes no web page for them', async () => {
  shortenPauses()
  const answers = [502, 503, 200, 200]
  const taken: string[] = []
  const refusals: ((socket: Socket) => void)[] = [
    (socket) => socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n'),
    (socket) => socket.destroy(),
  ]
  const server = createServer((request, response) => {
    taken.push(request.url!)
    const status = answers.shift()!
    if (answers.length > 0) response.writeHead(status).end('{}')
    else response.writeHead(status, { 'content-type': 'text/html' }).end('<p>Sign in to this network')
  })
  server.on('connect', (_request, socket: Socket) => {
    const refuse = refusals.shift()
    if (refuse) return refuse(socket)
    socket.write('HTTP/1.1 200 OK\r\n\r\n')
    server.emit('connection', socket)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const usual = getGlobalDispatcher()
  const proxy = new ProxyAgent(`http://127.0.0.1:${(server.address() as AddressInfo).port}`)
  setGlobalDispatcher(proxy)
  onTestFinished(async () => {
    setGlobalDispatcher(usual)
    await proxy.destroy()
    server.close()
  })
  expect(await platformFetch('http://platform.test/send', { patienceMs: 60_000 })).toMatchObject({ ok: true })
  expect(taken).toEqual(['/send', '/send', '/send'])
  await expect(platformFetch('http://platform.test/me')).rejects.toThrow('a web page answers in its place')
})
