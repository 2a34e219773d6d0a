/** The wire format: little-endian, every value on a multiple of its own size, its type told by a signature. */

/** A value that brings its type along, such as `['s', 'a text']` or `['a{sv}', { width: ['i', 3] }]`. */
export type Variant = [signature: string, value: unknown]

export const METHOD_CALL = 1
export const REPLY = 2
export const FAILURE = 3
export const SIGNAL = 4

export const NO_REPLY_EXPECTED = 1
const HEAD = 16

export interface Message {
  kind: number
  flags?: number
  serial: number
  path?: string
  interface?: string
  member?: string
  errorName?: string
  replyTo?: number
  destination?: string
  sender?: string
  signature?: string
  values: unknown[]
}

const FIELDS = [
  [1, 'path', 'o'],
  [2, 'interface', 's'],
  [3, 'member', 's'],
  [4, 'errorName', 's'],
  [5, 'replyTo', 'u'],
  [6, 'destination', 's'],
  [7, 'sender', 's'],
  [8, 'signature', 'g'],
] as const

export function writeMessage(message: Message): Buffer {
  const body = new Writer().values(message.signature ?? '', message.values)
  const fields = FIELDS.filter(([, name]) => message[name]).map(([code, name, type]) => [
    code,
    [type, message[name]],
  ])
  const { kind, flags = 0, serial } = message
  const head = new Writer().values('yyyyuua(yv)', [
    'l'.charCodeAt(0),
    kind,
    flags,
    1,
    body.length,
    serial,
    fields,
  ])
  return Buffer.concat([head, Buffer.alloc(roundUp(head.length, 8) - head.length), body])
}

/** Of the message that begins here; more than there is while its head is incomplete. */
export function messageLength(received: Buffer): number {
  if (received.length < HEAD) return HEAD
  return roundUp(HEAD + received.readUInt32LE(12), 8) + received.readUInt32LE(4)
}

export function readMessage(message: Buffer): Message {
  const bodyStart = roundUp(HEAD + message.readUInt32LE(12), 8)
  const [fields] = new Reader(message.subarray(0, bodyStart), 12).values('a(yv)') as [[number, unknown][]]
  const found = new Map(fields)
  const named = Object.fromEntries(FIELDS.map(([code, name]) => [name, found.get(code)])) as Partial<Message>
  return {
    ...named,
    kind: message.readUInt8(1),
    flags: message.readUInt8(2),
    serial: message.readUInt32LE(8),
    values: new Reader(message.subarray(bodyStart), 0).values(named.signature ?? ''),
  }
}

const roundUp = (value: number, size: number) => Math.ceil(value / size) * size

/** How Node.js calls the numbers, each with its size. */
const NUMBERS = {
  y: ['UInt8', 1],
  n: ['Int16LE', 2],
  q: ['UInt16LE', 2],
  b: ['UInt32LE', 4],
  i: ['Int32LE', 4],
  u: ['UInt32LE', 4],
  h: ['UInt32LE', 4],
  x: ['BigInt64LE', 8],
  t: ['BigUInt64LE', 8],
  d: ['DoubleLE', 8],
} as const

const isNumber = (kind: string): kind is keyof typeof NUMBERS => kind in NUMBERS

/** What a value of the type begins on a multiple of. */
function alignmentOf(type: string): number {
  const kind = type.charAt(0)
  if (isNumber(kind)) return NUMBERS[kind][1]
  return '({'.includes(kind) ? 8 : 'gv'.includes(kind) ? 1 : 4
}

class Writer {
  private readonly bytes: number[] = []

  values(signature: string, values: readonly unknown[]): Buffer {
    this.all(signature, values)
    return Buffer.from(this.bytes)
  }

  private all(signature: string, values: readonly unknown[]): void {
    const types = splitTypes(signature)
    if (types.length !== values.length) throw new Error(`${values.length} values don't fit "${signature}"`)
    types.forEach((type, index) => this.value(type, values[index]))
  }

  private align(size: number): void {
    while (this.bytes.length % size) this.bytes.push(0)
  }

  private value(type: string, value: unknown): void {
    this.align(alignmentOf(type))
    const kind = type.charAt(0)
    if (isNumber(kind)) this.number(kind, value)
    else if (kind === 'g') this.text('y', value as string)
    else if (kind === 'v') {
      const [signature, inner] = value as Variant
      this.text('y', signature)
      this.value(signature, inner)
    } else if (kind === 'a') this.list(type.slice(1), value as unknown[])
    else if ('({'.includes(kind)) this.all(type.slice(1, -1), value as unknown[])
    else this.text('u', value as string)
  }

  private number(kind: keyof typeof NUMBERS, value: unknown): void {
    const [name, size] = NUMBERS[kind]
    const bytes = Buffer.alloc(size)
    bytes[`write${name}`]((typeof value === 'boolean' ? Number(value) : value) as never)
    this.bytes.push(...bytes)
  }

  private text(lengthType: 'y' | 'u', value: string): void {
    const bytes = Buffer.from(value)
    this.number(lengthType, bytes.length)
    for (const byte of bytes) this.bytes.push(byte)
    this.bytes.push(0)
  }

  private list(element: string, items: unknown[] | Uint8Array | Record<string, unknown>): void {
    this.number('u', 0)
    const lengthAt = this.bytes.length - 4
    this.align(alignmentOf(element))
    const start = this.bytes.length
    const isDictionary = element.startsWith('{') && !Array.isArray(items)
    for (const item of isDictionary ? Object.entries(items) : (items as unknown[])) this.value(element, item)
    const length = Buffer.alloc(4)
    length.writeUInt32LE(this.bytes.length - start)
    this.bytes.splice(lengthAt, 4, ...length)
  }
}

class Reader {
  private readonly bytes: Buffer
  private offset: number

  constructor(bytes: Buffer, offset: number) {
    this.bytes = bytes
    this.offset = offset
  }

  values(signature: string): unknown[] {
    return splitTypes(signature).map((type) => this.value(type))
  }

  private value(type: string): unknown {
    const kind = type.charAt(0)
    this.offset = roundUp(this.offset, alignmentOf(type))
    if (kind === 'b') return this.number('u') === 1
    if (isNumber(kind)) return this.number(kind)
    if (kind === 'g') return this.text('y')
    if (kind === 'v') return this.value(this.text('y'))
    if (kind === 'a') return this.list(type.slice(1))
    if ('({'.includes(kind)) return this.values(type.slice(1, -1))
    return this.text('u')
  }

  private number(kind: keyof typeof NUMBERS): number | bigint {
    const [name, size] = NUMBERS[kind]
    this.offset += size
    return this.bytes[`read${name}`](this.offset - size)
  }

  private text(lengthType: 'y' | 'u'): string {
    const length = this.number(lengthType) as number
    const start = this.offset
    this.offset += length + 1
    return this.bytes.toString('utf8', start, start + length)
  }

  private list(element: string): unknown[] {
    const length = this.number('u') as number
    this.offset = roundUp(this.offset, alignmentOf(element))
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
