/**
 * A small client of the session bus, over which Linux desktops offer their services:
 *
 *   const bus = await connectDBus()             // null: no session bus
 *   await bus?.call({ destination, path, interface, member }, ['text', ['list', 'of texts']])
 */
import net from 'node:net'

export interface DBusMember {
  destination: string
  path: string
  interface: string
  member: string
}

export interface DBus {
  /** Resolves with the values of the reply. */
  call(target: DBusMember, args: (string | string[])[]): Promise<unknown[]>
  onSignal(source: Omit<DBusMember, 'destination'>, listener: (values: unknown[]) => void): Promise<void>
}

let shared: Promise<DBus | null> | null = null

export function connectDBus(): Promise<DBus | null> {
  const address = process.env.DBUS_SESSION_BUS_ADDRESS ?? defaultAddress()
  const socketPath = /^unix:(?:.*,)?(path|abstract)=([^,;]+)/.exec(address)
  if (!socketPath) return Promise.resolve(null)
  const [, kind, name = ''] = socketPath
  shared ??= open(`${kind === 'abstract' ? '\0' : ''}${decodeURIComponent(name)}`)
  return shared
}

const defaultAddress = () =>
  process.env.XDG_RUNTIME_DIR ? `unix:path=${process.env.XDG_RUNTIME_DIR}/bus` : ''

const BUS = {
  destination: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
}

async function open(socketPath: string): Promise<DBus | null> {
  const socket = net.connect(socketPath)
  const replies = new Map<number, PromiseWithResolvers<unknown[]>>()
  const listeners = new Map<string, (values: unknown[]) => void>()
  let serial = 0

  const call: DBus['call'] = (target, args) => {
    const reply = Promise.withResolvers<unknown[]>()
    replies.set(++serial, reply)
    socket.write(methodCall(serial, target, args))
    return reply.promise
  }

  const take = (message: Message) => {
    if (message.kind === SIGNAL) listeners.get(signalKey(message))?.(message.values)
    const reply = replies.get(message.replyTo ?? 0)
    replies.delete(message.replyTo ?? 0)
    if (message.kind === FAILURE)
      reply?.reject(new Error(`${message.errorName}: ${String(message.values[0])}`))
    else reply?.resolve(message.values)
  }

  const end = () => {
    shared = null
    for (const reply of replies.values()) reply.reject(new Error('The session bus closed the connection'))
    replies.clear()
  }

  try {
    await greet(socket)
  } catch {
    shared = null
    return null // An address without a bus behind it: the same as no bus.
  }
  let received = Buffer.alloc(0)
  socket.on('data', (chunk) => {
    received = Buffer.concat([received, chunk])
    for (let length = messageLength(received); received.length >= length; length = messageLength(received)) {
      take(readMessage(received.subarray(0, length)))
      received = received.subarray(length)
    }
  })
  socket.on('error', end).on('close', end).unref()
  await call({ ...BUS, member: 'Hello' }, [])
  return {
    call,
    async onSignal(source, listener) {
      listeners.set(signalKey(source), listener)
      const rule = `type='signal',path='${source.path}',interface='${source.interface}',member='${source.member}'`
      await call({ ...BUS, member: 'AddMatch' }, [rule])
    },
  }
}

/** The bus knows the user from the socket itself; the name only has to agree. */
async function greet(socket: net.Socket): Promise<void> {
  const user = Buffer.from(String(process.getuid?.() ?? 0)).toString('hex')
  socket.write(`\0AUTH EXTERNAL ${user}\r\n`)
  const answer = await new Promise<string>((resolve, reject) => {
    socket.once('data', (data) => resolve(data.toString()))
    socket.once('error', reject)
    socket.once('close', () => reject(new Error('closed')))
  })
  if (!answer.startsWith('OK')) throw new Error(answer)
  socket.write('BEGIN\r\n')
}

const signalKey = (source: { path?: string; interface?: string; member?: string }) =>
  `${source.path} ${source.interface} ${source.member}`

// ---- the wire format: little-endian, every value on a multiple of its own size ---------------------------

const METHOD_CALL = 1
const FAILURE = 3
const SIGNAL = 4
const [PATH, INTERFACE, MEMBER, ERROR_NAME, REPLY_SERIAL, DESTINATION, SIGNATURE] = [1, 2, 3, 4, 5, 6, 8]

interface Message {
  kind: number
  path?: string
  interface?: string
  member?: string
  errorName?: string
  replyTo?: number
  values: unknown[]
}

class Writer {
  bytes: number[] = []

  align(size: number): void {
    while (this.bytes.length % size) this.bytes.push(0)
  }

  number(value: number): void {
    this.align(4)
    this.bytes.push(value & 255, (value >>> 8) & 255, (value >>> 16) & 255, value >>> 24)
  }

  text(value: string): void {
    const encoded = Buffer.from(value)
    this.number(encoded.length)
    this.bytes.push(...encoded, 0)
  }

  signature(value: string): void {
    this.bytes.push(value.length, ...Buffer.from(value), 0)
  }

  list(write: (inner: Writer) => void, elementSize: number): void {
    this.number(0)
    const lengthAt = this.bytes.length - 4
    this.align(elementSize)
    const start = this.bytes.length
    write(this)
    const length = this.bytes.length - start
    this.bytes.splice(lengthAt, 4, length & 255, (length >>> 8) & 255, (length >>> 16) & 255, length >>> 24)
  }
}

function methodCall(serial: number, target: DBusMember, args: (string | string[])[]): Buffer {
  const body = new Writer()
  for (const arg of args) {
    if (typeof arg === 'string') body.text(arg)
    else body.list((inner) => arg.forEach((item) => inner.text(item)), 4)
  }
  const head = new Writer()
  head.bytes.push('l'.charCodeAt(0), METHOD_CALL, 0, 1)
  head.number(body.bytes.length)
  head.number(serial)
  const fields: [code: number, type: string, value: string][] = [
    [PATH, 'o', target.path],
    [INTERFACE, 's', target.interface],
    [MEMBER, 's', target.member],
    [DESTINATION, 's', target.destination],
  ]
  if (args.length)
    fields.push([SIGNATURE, 'g', args.map((arg) => (typeof arg === 'string' ? 's' : 'as')).join('')])
  head.list((inner) => {
    for (const [code, type, value] of fields) {
      inner.align(8)
      inner.bytes.push(code)
      inner.signature(type)
      if (type === 'g') inner.signature(value)
      else inner.text(value)
    }
  }, 8)
  head.align(8)
  return Buffer.from([...head.bytes, ...body.bytes])
}

const HEAD = 16
const roundUp = (value: number, size: number) => Math.ceil(value / size) * size

function messageLength(received: Buffer): number {
  if (received.length < HEAD) return HEAD
  return roundUp(HEAD + received.readUInt32LE(12), 8) + received.readUInt32LE(4)
}

function readMessage(message: Buffer): Message {
  const bodyStart = roundUp(HEAD + message.readUInt32LE(12), 8)
  const [fields] = new Reader(message.subarray(0, bodyStart), 12).values('a(yv)') as [[number, unknown][]]
  const field = new Map(fields)
  const text = (code: number) => field.get(code) as string | undefined
  return {
    kind: message.readUInt8(1),
    path: text(PATH),
    interface: text(INTERFACE),
    member: text(MEMBER),
    errorName: text(ERROR_NAME),
    replyTo: field.get(REPLY_SERIAL) as number | undefined,
    values: new Reader(message.subarray(bodyStart), 0).values(text(SIGNATURE) ?? ''),
  }
}

const SIZES: Record<string, number> = { y: 1, g: 1, v: 1, n: 2, q: 2, x: 8, t: 8, d: 8, '(': 8, '{': 8 }

class Reader {
  private bytes: Buffer
  private offset: number

  constructor(bytes: Buffer, offset: number) {
    this.bytes = bytes
    this.offset = offset
  }

  values(signature: string): unknown[] {
    return splitTypes(signature).map((type) => this.value(type))
  }

  private take(size: number): number {
    this.offset += size
    return this.offset - size
  }

  private text(length: number): string {
    const start = this.take(length + 1)
    return this.bytes.toString('utf8', start, start + length)
  }

  private value(type: string): unknown {
    const kind = type.charAt(0)
    this.offset = roundUp(this.offset, SIZES[kind] ?? 4)
    switch (kind) {
      case 'y':
        return this.bytes.readUInt8(this.take(1))
      case 'b':
        return this.bytes.readUInt32LE(this.take(4)) === 1
      case 'n':
        return this.bytes.readInt16LE(this.take(2))
      case 'q':
        return this.bytes.readUInt16LE(this.take(2))
      case 'i':
        return this.bytes.readInt32LE(this.take(4))
      case 'u':
      case 'h':
        return this.bytes.readUInt32LE(this.take(4))
      case 'x':
        return this.bytes.readBigInt64LE(this.take(8))
      case 't':
        return this.bytes.readBigUInt64LE(this.take(8))
      case 'd':
        return this.bytes.readDoubleLE(this.take(8))
      case 's':
      case 'o':
        return this.text(this.bytes.readUInt32LE(this.take(4)))
      case 'g':
        return this.text(this.bytes.readUInt8(this.take(1)))
      case 'v':
        return this.value(this.text(this.bytes.readUInt8(this.take(1))))
      case 'a':
        return this.list(type.slice(1))
      default:
        return this.values(type.slice(1, -1))
    }
  }

  private list(element: string): unknown[] {
    const length = this.bytes.readUInt32LE(this.take(4))
    this.offset = roundUp(this.offset, SIZES[element.charAt(0)] ?? 4)
    const end = this.offset + length
    const items: unknown[] = []
    while (this.offset < end) items.push(this.value(element))
    return items
  }
}

/** "sa{sv}(ii)" has three types. */
function splitTypes(signature: string): string[] {
  const types: string[] = []
  let depth = 0
  let start = 0
  for (let i = 0; i < signature.length; i++) {
    const character = signature.charAt(i)
    if ('({'.includes(character)) depth++
    if (')}'.includes(character)) depth--
    if (depth > 0 || character === 'a') continue
    types.push(signature.slice(start, i + 1))
    start = i + 1
  }
  return types
}
