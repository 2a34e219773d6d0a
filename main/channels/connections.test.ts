import type { AddressInfo } from 'node:net'

import { expect, it, onTestFinished, vi } from 'vitest'
import { type WebSocket as ServerSocket, WebSocketServer } from 'ws'

import { holdSocket } from './holdSocket'
import { keepConnected, RefusedError } from './keepConnected'
import { timing } from './timing'

const log = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() }

it('holds one socket after the other, however often they break, until the key is refused', async () => {
  const usual = { ...timing }
  timing.reconnectMs = [1]
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' })
  onTestFinished(() => {
    Object.assign(timing, usual)
    server.close()
  })
  await new Promise((resolve) => server.once('listening', resolve))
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
  const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`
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
