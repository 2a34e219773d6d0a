import { readFileSync } from 'node:fs'
import net from 'node:net'
import os from 'node:os'
import path from 'node:path'

/** The X protocol over its socket: numbers in little-endian order, every message in units of four bytes. */
export interface X11Connection {
  readonly root: number
  /** Where the numbers begin that this connection may give to windows of its own. */
  readonly firstId: number
  /** Sends a request that has an answer. Rejects when the server refuses it. */
  ask(request: Buffer): Promise<Buffer>
  /** Sends a request without an answer. */
  tell(request: Buffer): void
  /** Sends a request without an answer and rejects when the server refuses it. */
  check(request: Buffer): Promise<void>
  /** Events that were selected on this connection. */
  onEvent(listener: (event: Buffer) => void): void
  onClose(listener: () => void): void
  close(): void
}

export class X11Error extends Error {
  readonly code: number

  constructor(code: number) {
    super(`The X server refused a request (error ${code})`)
    this.code = code
  }
}

const GET_FOCUS = 43

const padded = (length: number) => (length + 3) & ~3

/** A request with its code and the small value beside it; the length follows from the fields. */
export function request(code: number, detail: number, ...fields: (number | Buffer)[]): Buffer {
  const parts = fields.map((field) => {
    if (typeof field !== 'number') return Buffer.concat([field], padded(field.length))
    const bytes = Buffer.alloc(4)
    bytes.writeUInt32LE(field >>> 0)
    return bytes
  })
  const head = Buffer.from([code, detail, 0, 0])
  const whole = Buffer.concat([head, ...parts])
  whole.writeUInt16LE(whole.length / 4, 2)
  return whole
}

interface Address {
  options: net.NetConnectOpts
  display: string
}

/** DISPLAY is [host]:display[.screen]. */
function parseDisplay(name: string): Address {
  const match = /^(.*):(\d+)(?:\.\d+)?$/.exec(name)
  if (!match) throw new Error(`DISPLAY has no display number: "${name}"`)
  const [, host = '', display = '0'] = match
  const isLocal = host === '' || host === 'unix'
  const options = isLocal ? { path: `/tmp/.X11-unix/X${display}` } : { host, port: 6000 + Number(display) }
  return { options, display }
}

const COOKIE = 'MIT-MAGIC-COOKIE-1'

/** The authority file holds records of an address, a display number, a method and its secret. */
function findCookie(display: string): Buffer | null {
  let file: Buffer
  try {
    file = readFileSync(process.env.XAUTHORITY || path.join(os.homedir(), '.Xauthority'))
  } catch {
    return null // Servers without access control need none.
  }
  let found: Buffer | null = null
  let offset = 0
  const field = () => {
    const length = file.readUInt16BE(offset)
    offset += 2 + length
    return file.subarray(offset - length, offset)
  }
  while (offset < file.length) {
    offset += 2
    const [host, number, method, secret] = [field(), field(), field(), field()]
    if (method.toString() !== COOKIE || (number.length > 0 && number.toString() !== display)) continue
    if (host.toString() === os.hostname()) return secret
    found ??= secret
  }
  return found
}

function greeting(display: string): Buffer {
  const secret = findCookie(display)
  const method = Buffer.from(secret ? COOKIE : '')
  const head = Buffer.alloc(12)
  head.write('l')
  head.writeUInt16LE(11, 2)
  head.writeUInt16LE(method.length, 6)
  head.writeUInt16LE(secret?.length ?? 0, 8)
  return Buffer.concat([
    head,
    Buffer.concat([method], padded(method.length)),
    Buffer.concat([secret ?? Buffer.alloc(0)], padded(secret?.length ?? 0)),
  ])
}

/** The root window of the first screen, behind the vendor's name and the list of picture formats. */
function rootOf(welcome: Buffer): number {
  const vendor = welcome.readUInt16LE(24)
  const formats = welcome.readUInt8(29)
  return welcome.readUInt32LE(40 + padded(vendor) + 8 * formats)
}

export function openConnection(displayName: string): Promise<X11Connection> {
  const { options, display } = parseDisplay(displayName)
  const waiting = new Map<number, PromiseWithResolvers<Buffer>>()
  const opened = Promise.withResolvers<X11Connection>()
  const socket = net.connect(options)
  let onEvent: (event: Buffer) => void = () => {}
  let onClose: () => void = () => {}
  let received = Buffer.alloc(0)
  let isOpen = false
  let sequence = 0

  const tell = (message: Buffer) => {
    sequence = (sequence + 1) & 0xffff
    socket.write(message)
  }

  const ask = (question: Buffer) => {
    const answer = Promise.withResolvers<Buffer>()
    if (socket.destroyed) answer.reject(new Error('The connection to the X server is closed'))
    else {
      tell(question)
      waiting.set(sequence, answer)
    }
    return answer.promise
  }

  const welcome = (message: Buffer) => {
    if (message[0] !== 1) {
      const reason = message.toString('latin1', 8, 8 + message.readUInt8(1)).trim()
      socket.destroy(new Error(`The X server refused the connection: ${reason}`))
      return
    }
    isOpen = true
    socket.unref() // An idle connection is no reason to go on living.
    opened.resolve({
      root: rootOf(message),
      firstId: message.readUInt32LE(12),
      tell,
      ask,
      async check(order) {
        const refused = ask(order)
        const number = sequence
        // The next answer shows that the server has come past the order.
        await Promise.race([refused, ask(request(GET_FOCUS, 0))])
        waiting.delete(number)
      },
      onEvent: (listener) => (onEvent = listener),
      onClose: (listener) => (onClose = listener),
      close: () => socket.destroy(),
    })
  }

  const take = (message: Buffer) => {
    const kind = message.readUInt8(0)
    if (kind > 1) return onEvent(message)
    const number = message.readUInt16LE(2)
    const answer = waiting.get(number)
    waiting.delete(number)
    // An order whose window closed meanwhile is refused too, and nobody waits for it.
    if (kind === 0) answer?.reject(new X11Error(message.readUInt8(1)))
    else answer?.resolve(message)
  }

  const nextLength = () => {
    if (!isOpen) return received.length < 8 ? 8 : 8 + 4 * received.readUInt16LE(6)
    if (received.length < 32) return 32
    const hasMore = received[0] === 1 || (received.readUInt8(0) & 0x7f) === 35
    return 32 + (hasMore ? 4 * received.readUInt32LE(4) : 0)
  }

  socket.on('connect', () => socket.write(greeting(display)))
  socket.on('data', (chunk) => {
    received = received.length ? Buffer.concat([received, chunk]) : chunk
    for (let length = nextLength(); received.length >= length; length = nextLength()) {
      const message = received.subarray(0, length)
      received = received.subarray(length)
      if (isOpen) take(message)
      else welcome(message)
    }
  })
  const end = (error: Error) => {
    opened.reject(error)
    for (const answer of waiting.values()) answer.reject(error)
    waiting.clear()
  }
  socket.on('error', end)
  socket.on('close', () => {
    end(new Error('The connection to the X server is closed'))
    onClose()
  })
  return opened.promise
}
