import type { SocketLanguage } from '../../holdSocket'

/** What stands on Feishu's long connection, as protocol buffers. */
export interface FeishuFrame {
  /** The platform's own numbers, which an answer repeats. */
  seqId: bigint
  logId: bigint
  service: number
  method: number
  headers: Record<string, string>
  payloadEncoding?: string
  payloadType?: string
  payload?: Uint8Array
  logIdNew?: string
}

export const FRAME_METHOD = { control: 0, data: 1 } as const

const FIELD = {
  seqId: 1,
  logId: 2,
  service: 3,
  method: 4,
  header: 5,
  payloadEncoding: 6,
  payloadType: 7,
  payload: 8,
  logIdNew: 9,
} as const
const HEADER_FIELD = { key: 1, value: 2 } as const

export const feishuFrames: SocketLanguage = {
  read: (data) => readFrame(typeof data === 'string' ? Buffer.from(data) : data),
  write: (frame) => writeFrame(frame as FeishuFrame),
}

export function readFrame(bytes: Uint8Array): FeishuFrame {
  const frame: FeishuFrame = { seqId: 0n, logId: 0n, service: 0, method: 0, headers: {} }
  for (const [field, value] of readFields(bytes)) {
    if (typeof value === 'bigint') {
      if (field === FIELD.seqId) frame.seqId = value
      if (field === FIELD.logId) frame.logId = value
      if (field === FIELD.service) frame.service = Number(BigInt.asIntN(32, value))
      if (field === FIELD.method) frame.method = Number(BigInt.asIntN(32, value))
      continue
    }
    if (field === FIELD.payload) frame.payload = value
    if (field === FIELD.payloadEncoding) frame.payloadEncoding = textOf(value)
    if (field === FIELD.payloadType) frame.payloadType = textOf(value)
    if (field === FIELD.logIdNew) frame.logIdNew = textOf(value)
    if (field !== FIELD.header) continue
    const header = new Map(readFields(value))
    const [key, text] = [header.get(HEADER_FIELD.key), header.get(HEADER_FIELD.value)]
    frame.headers[textOf(key)] = textOf(text)
  }
  return frame
}

export function writeFrame(frame: FeishuFrame): Uint8Array<ArrayBuffer> {
  const headers = Object.entries(frame.headers).map(([key, value]) =>
    writeField(
      FIELD.header,
      Buffer.concat([writeField(HEADER_FIELD.key, key), writeField(HEADER_FIELD.value, value)]),
    ),
  )
  return Buffer.concat([
    writeField(FIELD.seqId, frame.seqId),
    writeField(FIELD.logId, frame.logId),
    writeField(FIELD.service, BigInt(frame.service)),
    writeField(FIELD.method, BigInt(frame.method)),
    ...headers,
    writeField(FIELD.payloadEncoding, frame.payloadEncoding),
    writeField(FIELD.payloadType, frame.payloadType),
    writeField(FIELD.payload, frame.payload),
    writeField(FIELD.logIdNew, frame.logIdNew),
  ])
}

// ---- protocol buffers, as far as these frames need them ---------------------------------------------------

const NUMBER = 0
const BYTES = 2

function* readFields(bytes: Uint8Array): Generator<[field: number, value: bigint | Uint8Array]> {
  let at = 0
  const readNumber = (): bigint => {
    let value = 0n
    for (let shift = 0n; ; shift += 7n) {
      const byte = bytes[at]
      if (byte === undefined || shift > 63n) throw new Error('A frame of the long connection is damaged')
      at += 1
      value |= BigInt(byte & 0x7f) << shift
      if (byte < 0x80) return BigInt.asUintN(64, value)
    }
  }
  while (at < bytes.length) {
    const tag = Number(readNumber())
    const [field, kind] = [tag >> 3, tag & 7]
    const value = readNumber()
    if (kind === NUMBER) yield [field, value]
    else if (kind === BYTES && at + Number(value) <= bytes.length) {
      yield [field, bytes.subarray(at, (at += Number(value)))]
    } else throw new Error('A frame of the long connection is damaged')
  }
}

function writeField(field: number, value: bigint | string | Uint8Array | undefined): Buffer {
  if (value === undefined) return Buffer.alloc(0)
  if (typeof value === 'bigint') return Buffer.from([(field << 3) | NUMBER, ...writeNumber(value)])
  const bytes = Buffer.from(value)
  return Buffer.concat([Buffer.from([(field << 3) | BYTES, ...writeNumber(BigInt(bytes.length))]), bytes])
}

function writeNumber(value: bigint): number[] {
  const bytes: number[] = []
  let rest = BigInt.asUintN(64, value)
  while (rest > 0x7fn) {
    bytes.push(Number(rest & 0x7fn) | 0x80)
    rest >>= 7n
  }
  return [...bytes, Number(rest)]
}

const textOf = (value: bigint | Uint8Array | undefined): string =>
  value instanceof Uint8Array ? Buffer.from(value).toString('utf8') : ''
