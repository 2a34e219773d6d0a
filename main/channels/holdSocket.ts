import { subscribe, unsubscribe } from 'node:diagnostics_channel'

import { getErrorMessage } from '@shared/utils/errorMessage'
import { ping, WebSocket } from 'undici'

import { nobodyAt } from './platformFetch'

/** A line that is dead doesn't answer a farewell. */
const FAREWELL_MS = 2000

export interface HeldSocket {
  send(value: unknown): void
  /** For one that is of no use any more, such as one whose heartbeats aren't answered. */
  close(code?: number): void
}

/** How messages look on the line. */
export interface SocketLanguage {
  read(data: string | Uint8Array): unknown
  write(value: unknown): string | Uint8Array<ArrayBuffer>
}

const json: SocketLanguage = { read: (data) => JSON.parse(String(data)), write: JSON.stringify }

interface SocketOptions {
  language?: SocketLanguage
  /** For platforms that don't speak first. */
  onOpen?(socket: HeldSocket): void
  /**
   * It is given up when nothing comes back: a line that is dead doesn't say so. Platforms with heartbeats of their own don't
   * need it.
   */
  pingEveryMs?: number
  /** Said when the program itself ends the connection. With the usual one, gateways forget what it was about. */
  leavingCode?: number
}

interface SocketEnd {
  code: number
  reason: string
}

/**
 * One WebSocket from its opening to its end, by way of the user's proxy. Nothing of it is heard afterwards. Fails when it
 * was never opened; what `onMessage` throws ends it, too.
 */
export async function holdSocket<Message>(
  url: string,
  signal: AbortSignal,
  onMessage: (message: Message, socket: HeldSocket) => void,
  { language: { read, write } = json, onOpen, pingEveryMs, leavingCode }: SocketOptions = {},
): Promise<SocketEnd> {
  signal.throwIfAborted()
  const { promise: ended, resolve, reject } = Promise.withResolvers<SocketEnd>()
  const socket = new WebSocket(url)
  socket.binaryType = 'arraybuffer'
  let isOpen = false
  let isOver = false
  /** Told when the socket is closed, since the next one may be opened then. */
  let fault: Error | undefined
  let farewell: NodeJS.Timeout | undefined
  const held: HeldSocket = {
    send: (value) => {
      if (socket.readyState === WebSocket.OPEN) socket.send(write(value))
    },
    close: (code = 1000) => {
      isOver = true
      socket.close(code)
      farewell ??= setTimeout(() => resolve({ code, reason: 'The connection was given up' }), FAREWELL_MS)
    },
  }
  const abort = () => held.close(leavingCode)
  signal.addEventListener('abort', abort, { once: true })
  let isHeard = true
  const onPong = (pong: unknown) => {
    if ((pong as { websocket: unknown }).websocket === socket) isHeard = true
  }
  const listen = () => {
    if (!isHeard) return held.close()
    isHeard = false
    if (socket.readyState === WebSocket.OPEN) ping(socket)
  }
  const pinging = pingEveryMs && setInterval(listen, pingEveryMs)
  if (pinging) subscribe('undici:websocket:pong', onPong)
  socket.addEventListener('open', () => {
    isOpen = true
    if (!isOver) onOpen?.(held)
  })
  socket.addEventListener('message', ({ data }) => {
    isHeard = true
    if (isOver) return
    try {
      const received: unknown = data
      onMessage(
        read(received instanceof ArrayBuffer ? new Uint8Array(received) : String(received)) as Message,
        held,
      )
    } catch (error) {
      fault = error as Error
      held.close()
    }
  })
  socket.addEventListener('close', ({ code, reason }) => {
    if (isOpen || isOver) resolve({ code, reason })
    else reject(new Error(nobodyAt(url)))
  })
  socket.addEventListener('error', (event) => {
    const { error } = event as { error?: unknown }
    if (!isOpen) reject(new Error(`${nobodyAt(url)}: ${getErrorMessage(error)}`))
  })
  try {
    const end = await ended
    if (fault) throw fault
    return end
  } finally {
    isOver = true
    clearTimeout(farewell)
    clearInterval(pinging)
    unsubscribe('undici:websocket:pong', onPong)
    signal.removeEventListener('abort', abort)
  }
}
