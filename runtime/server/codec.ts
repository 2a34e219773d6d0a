/**
 * Messages as text or bytes. Plain data travels as JSON; what JSON can't say (bytes, dates, undefined, errors,
 * maps, sets, big and odd numbers) is marked in a copy, and bytes stand behind the text as they are.
 *
 * The function also runs in pages, where its source text is sent: it may use nothing outside of itself.
 */
export interface Codec {
  encode(value: unknown): string | Uint8Array<ArrayBuffer>
  decode(data: string | ArrayBuffer | Uint8Array): unknown
}

export function createCodec(): Codec {
  /** The only key of an object that stands for something JSON can't say. */
  const MARK = '\u0001'
  const PLAIN = 'J'
  const MARKED = 'M'
  const HEADER = 4
  const LONG_TEXT = 8_192

  const utf8 = { encoder: new TextEncoder(), decoder: new TextDecoder('utf-8', { ignoreBOM: true }) }
  const errorKinds: Record<string, ErrorConstructor> = {
    EvalError,
    RangeError,
    ReferenceError,
    SyntaxError,
    TypeError,
    URIError,
  }
  const views: Record<string, new (buffer: ArrayBuffer) => ArrayBufferView> = {
    Int8Array,
    Uint8Array,
    Uint8ClampedArray,
    Int16Array,
    Uint16Array,
    Int32Array,
    Uint32Array,
    Float32Array,
    Float64Array,
    BigInt64Array,
    BigUint64Array,
    DataView,
  }

  type Marked = { [MARK]: [kind: string, ...values: unknown[]] }

  /** Gives back the value itself when JSON can carry it, else a copy with marks. */
  function pack(value: unknown, bytes: Uint8Array[]): unknown {
    switch (typeof value) {
      case 'string':
        // Quicker beside the JSON than in it; only there half characters would be lost.
        if (value.length < LONG_TEXT || !value.isWellFormed()) return value
        return mark('text', bytes[bytes.push(utf8.encoder.encode(value)) - 1]!.byteLength)
      case 'boolean':
        return value
      case 'number':
        return Number.isFinite(value) && !Object.is(value, -0)
          ? value
          : mark('number', Object.is(value, -0) ? '-0' : String(value))
      case 'undefined':
        return mark('undefined')
      case 'bigint':
        return mark('bigint', String(value))
      case 'object':
        return value === null ? null : packObject(value, bytes)
      default:
        throw new TypeError(`A ${typeof value} can't be sent in a message`)
    }
  }

  const mark = (...content: Marked[typeof MARK]): Marked => ({ [MARK]: content })

  function packObject(value: object, bytes: Uint8Array[]): unknown {
    if (Array.isArray(value)) return packList(value, bytes)
    const prototype: unknown = Object.getPrototypeOf(value)
    if (prototype === Object.prototype || prototype === null) return packRecord(value, bytes)
    // By name, since the value may come from another frame with classes of its own.
    const kind = Object.prototype.toString.call(value).slice(8, -1)
    if (kind === 'Date') return mark('Date', (value as Date).getTime())
    if (kind === 'Map') return mark('Map', packList([...(value as Map<unknown, unknown>)].flat(), bytes))
    if (kind === 'Set') return mark('Set', packList([...(value as Set<unknown>)], bytes))
    if (kind === 'Error' || kind === 'DOMException' || value instanceof Error) {
      const { name, message, stack, cause } = value as Error
      const rest = cause === undefined ? { ...value } : { ...value, cause }
      return mark('Error', name, message, stack, packRecord(rest, bytes))
    }
    if (kind === 'ArrayBuffer' || kind === 'SharedArrayBuffer') {
      bytes.push(new Uint8Array(value as ArrayBuffer))
      return mark('bytes', 'ArrayBuffer', (value as ArrayBuffer).byteLength)
    }
    if (ArrayBuffer.isView(value)) {
      bytes.push(new Uint8Array(value.buffer, value.byteOffset, value.byteLength))
      return mark('bytes', kind, value.byteLength)
    }
    if (kind !== 'Object') throw new TypeError(`A ${kind} can't be sent in a message`)
    return packRecord(value, bytes)
  }

  function packList(list: unknown[], bytes: Uint8Array[]): unknown[] {
    let copy: unknown[] | undefined
    for (let index = 0; index < list.length; index++) {
      const packed = pack(list[index], bytes)
      if (packed !== list[index]) (copy ??= [...list])[index] = packed
    }
    return copy ?? list
  }

  function packRecord(value: object, bytes: Uint8Array[]): unknown {
    const record = value as Record<string, unknown>
    const prototype: unknown = Object.getPrototypeOf(record)
    // Only the data of a class instance travels; its `toJSON` must not have a say.
    let copy = prototype === Object.prototype || prototype === null ? undefined : { ...record }
    for (const key of Object.keys(record)) {
      const packed = pack(record[key], bytes)
      if (packed !== record[key]) (copy ??= { ...record })[key] = packed
    }
    const packed = copy ?? record
    // An object that itself has the key of the marks would be taken for one.
    return MARK in packed ? mark('entries', Object.entries(packed)) : packed
  }

  function unpack(value: unknown, takeBytes: (length: number) => ArrayBuffer): unknown {
    if (typeof value !== 'object' || value === null) return value
    if (!Array.isArray(value) && MARK in value) return unmark((value as Marked)[MARK], takeBytes)
    const record = value as Record<string, unknown>
    for (const key of Object.keys(record)) {
      const inner = record[key]
      if (typeof inner === 'object' && inner !== null) record[key] = unpack(inner, takeBytes)
    }
    return record
  }

  function unmark(
    [kind, ...values]: Marked[typeof MARK],
    takeBytes: (length: number) => ArrayBuffer,
  ): unknown {
    const list = () => unpack(values[0], takeBytes) as unknown[]
    switch (kind) {
      case 'undefined':
        return undefined
      case 'number':
        return Number(values[0])
      case 'bigint':
        return BigInt(values[0] as string)
      case 'text':
        return utf8.decoder.decode(takeBytes(values[0] as number))
      case 'Date':
        return new Date((values[0] as number | null) ?? NaN)
      case 'Set':
        return new Set(list())
      case 'Map': {
        const flat = list()
        return new Map(flat.flatMap((key, index) => (index % 2 === 0 ? [[key, flat[index + 1]]] : [])))
      }
      case 'entries':
        return Object.fromEntries(list() as [string, unknown][])
      case 'bytes': {
        const [name, length] = values as [string, number]
        const buffer = takeBytes(length)
        return name === 'ArrayBuffer' ? buffer : new views[name]!(buffer)
      }
      case 'Error': {
        const [name, message, stack, rest] = values as [string, string, string, object]
        const error = new (errorKinds[name] ?? Error)(message)
        const hidden = { configurable: true, writable: true, enumerable: false }
        if (error.name !== name) Object.defineProperty(error, 'name', { ...hidden, value: name })
        Object.defineProperty(error, 'stack', { ...hidden, value: stack })
        const { cause, ...own } = unpack(rest, takeBytes) as { cause?: unknown }
        if (cause !== undefined) Object.defineProperty(error, 'cause', { ...hidden, value: cause })
        return Object.assign(error, own)
      }
      default:
        throw new TypeError(`A message holds the unknown kind "${kind}"`)
    }
  }

  function encode(value: unknown): string | Uint8Array<ArrayBuffer> {
    const bytes: Uint8Array[] = []
    const packed = pack(value, bytes)
    const json = (packed === value ? PLAIN : MARKED) + JSON.stringify(packed)
    // Sockets carry long texts much faster as bytes.
    if (bytes.length === 0 && json.length < LONG_TEXT) return json

    const text = utf8.encoder.encode(json)
    const length = bytes.reduce((sum, part) => sum + part.byteLength, HEADER + text.byteLength)
    const frame = new Uint8Array(length)
    new DataView(frame.buffer).setUint32(0, text.byteLength)
    frame.set(text, HEADER)
    let offset = HEADER + text.byteLength
    for (const part of bytes) {
      frame.set(part, offset)
      offset += part.byteLength
    }
    return frame
  }

  function decode(data: string | ArrayBuffer | Uint8Array): unknown {
    if (typeof data === 'string') return parse(data, () => new ArrayBuffer(0))
    const frame = data instanceof Uint8Array ? data : new Uint8Array(data)
    const textLength = new DataView(frame.buffer, frame.byteOffset).getUint32(0)
    let offset = HEADER + textLength
    return parse(utf8.decoder.decode(frame.subarray(HEADER, offset)), (length) => {
      const part = frame.slice(offset, offset + length)
      offset += length
      // `slice` of a Node.js Buffer shares its memory; only a copy of its own has the right size.
      return part.buffer.byteLength === length ? (part.buffer as ArrayBuffer) : new Uint8Array(part).buffer
    })
  }

  function parse(text: string, takeBytes: (length: number) => ArrayBuffer): unknown {
    const parsed: unknown = JSON.parse(text.slice(1))
    return text.startsWith(PLAIN) ? parsed : unpack(parsed, takeBytes)
  }

  return { encode, decode }
}
