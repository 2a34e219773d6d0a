/**
 * Messages as text or bytes. Plain data travels as JSON; what JSON can't say (bytes, dates, undefined, errors,
 * maps, sets, big and odd numbers) is marked in a copy. Bytes and long texts travel beside the JSON as parts of
 * their own: [number of parts, length of each, the parts, the JSON as the last].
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
  const LENGTH = 4
  const LONG_TEXT = 1_000
  /** One long JSON text takes several times its own size in fresh memory, so long lists travel in groups. */
  const LONG_LIST = 50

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

  type Part = string | Uint8Array
  type Marked = { [MARK]: [kind: string, ...values: unknown[]] }

  /** Gives back the value itself when JSON can carry it, else a copy with marks. */
  function pack(value: unknown, parts: Part[]): unknown {
    switch (typeof value) {
      case 'string':
        // Quicker beside the JSON than in it; only there half characters would be lost.
        if (value.length < LONG_TEXT || !value.isWellFormed()) return value
        return mark('text', parts.push(value) - 1)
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
        return value === null ? null : packObject(value, parts)
      default:
        throw new TypeError(`A ${typeof value} can't be sent in a message`)
    }
  }

  const mark = (...content: Marked[typeof MARK]): Marked => ({ [MARK]: content })

  function packObject(value: object, parts: Part[]): unknown {
    if (Array.isArray(value)) return packList(value, parts)
    const prototype: unknown = Object.getPrototypeOf(value)
    if (prototype === Object.prototype || prototype === null) return packRecord(value, parts)
    // By name, since the value may come from another frame with classes of its own.
    const kind = Object.prototype.toString.call(value).slice(8, -1)
    if (kind === 'Date') return mark('Date', (value as Date).getTime())
    if (kind === 'Map') return mark('Map', packList([...(value as Map<unknown, unknown>)].flat(), parts))
    if (kind === 'Set') return mark('Set', packList([...(value as Set<unknown>)], parts))
    if (kind === 'Error' || kind === 'DOMException' || value instanceof Error) {
      const { name, message, stack, cause } = value as Error
      const rest = cause === undefined ? { ...value } : { ...value, cause }
      return mark('Error', name, message, stack, packRecord(rest, parts))
    }
    if (kind === 'ArrayBuffer' || kind === 'SharedArrayBuffer') {
      return mark('bytes', 'ArrayBuffer', parts.push(new Uint8Array(value as ArrayBuffer)) - 1)
    }
    if (ArrayBuffer.isView(value)) {
      const part = new Uint8Array(value.buffer, value.byteOffset, value.byteLength)
      return mark('bytes', kind, parts.push(part) - 1)
    }
    if (kind !== 'Object') throw new TypeError(`A ${kind} can't be sent in a message`)
    return packRecord(value, parts)
  }

  function packList(list: unknown[], parts: Part[]): unknown {
    if (list.length <= LONG_LIST) return packItems(list, parts)
    const groups: number[] = []
    for (let start = 0; start < list.length; start += LONG_LIST) {
      groups.push(parts.push(toJson(list.slice(start, start + LONG_LIST), parts)) - 1)
    }
    return mark('list', ...groups)
  }

  function packItems(list: unknown[], parts: Part[]): unknown[] {
    let copy: unknown[] | undefined
    for (let index = 0; index < list.length; index++) {
      const packed = pack(list[index], parts)
      if (packed !== list[index]) (copy ??= [...list])[index] = packed
    }
    return copy ?? list
  }

  function packRecord(value: object, parts: Part[]): unknown {
    const record = value as Record<string, unknown>
    const prototype: unknown = Object.getPrototypeOf(record)
    // Only the data of a class instance travels; its `toJSON` must not have a say.
    let copy = prototype === Object.prototype || prototype === null ? undefined : { ...record }
    for (const key of Object.keys(record)) {
      const packed = pack(record[key], parts)
      if (packed !== record[key]) (copy ??= { ...record })[key] = packed
    }
    const packed = copy ?? record
    // An object that itself has the key of the marks would be taken for one.
    return MARK in packed ? mark('entries', Object.entries(packed)) : packed
  }

  function unpack(value: unknown, parts: Uint8Array[]): unknown {
    if (typeof value !== 'object' || value === null) return value
    if (!Array.isArray(value) && MARK in value) return unmark((value as Marked)[MARK], parts)
    const record = value as Record<string, unknown>
    for (const key of Object.keys(record)) {
      const inner = record[key]
      if (typeof inner === 'object' && inner !== null) record[key] = unpack(inner, parts)
    }
    return record
  }

  function unmark([kind, ...values]: Marked[typeof MARK], parts: Uint8Array[]): unknown {
    const list = () => unpack(values[0], parts) as unknown[]
    switch (kind) {
      case 'undefined':
        return undefined
      case 'number':
        return Number(values[0])
      case 'bigint':
        return BigInt(values[0] as string)
      case 'list':
        return (values as number[]).flatMap((index) => parse(utf8.decoder.decode(parts[index]), parts))
      case 'text':
        return utf8.decoder.decode(parts[values[0] as number])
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
        const [name, index] = values as [string, number]
        // Not `slice`: that of a Node.js Buffer shares its memory.
        const { buffer } = new Uint8Array(parts[index]!)
        return name === 'ArrayBuffer' ? buffer : new views[name]!(buffer)
      }
      case 'Error': {
        const [name, message, stack, rest] = values as [string, string, string, object]
        const error = new (errorKinds[name] ?? Error)(message)
        const hidden = { configurable: true, writable: true, enumerable: false }
        if (error.name !== name) Object.defineProperty(error, 'name', { ...hidden, value: name })
        Object.defineProperty(error, 'stack', { ...hidden, value: stack })
        const { cause, ...own } = unpack(rest, parts) as { cause?: unknown }
        if (cause !== undefined) Object.defineProperty(error, 'cause', { ...hidden, value: cause })
        return Object.assign(error, own)
      }
      default:
        throw new TypeError(`A message holds the unknown kind "${kind}"`)
    }
  }

  function toJson(value: unknown, parts: Part[]): string {
    const packed = pack(value, parts)
    return (packed === value ? PLAIN : MARKED) + JSON.stringify(packed)
  }

  function encode(value: unknown): string | Uint8Array<ArrayBuffer> {
    const parts: Part[] = []
    const json = toJson(value, parts)
    // Sockets carry long texts much faster as bytes.
    if (parts.length === 0 && json.length < LONG_TEXT) return json

    parts.push(json)
    const head = LENGTH * (1 + parts.length)
    // No character takes more than three bytes, and memory that is never written costs nothing.
    const mostOf = (part: Part) => (typeof part === 'string' ? part.length * 3 : part.byteLength)
    const frame = new Uint8Array(parts.reduce((sum, part) => sum + mostOf(part), head))
    const lengths = new DataView(frame.buffer)
    lengths.setUint32(0, parts.length)
    let end = head
    for (const [index, part] of parts.entries()) {
      let length = part.length
      if (typeof part === 'string') length = utf8.encoder.encodeInto(part, frame.subarray(end)).written
      else frame.set(part, end)
      lengths.setUint32(LENGTH * (1 + index), length)
      end += length
    }
    return frame.subarray(0, end)
  }

  function decode(data: string | ArrayBuffer | Uint8Array): unknown {
    if (typeof data === 'string') return parse(data, [])
    const frame = data instanceof Uint8Array ? data : new Uint8Array(data)
    const lengths = new DataView(frame.buffer, frame.byteOffset)
    const count = lengths.getUint32(0)
    let end = LENGTH * (1 + count)
    const parts = Array.from({ length: count }, (_, index) =>
      frame.subarray(end, (end += lengths.getUint32(LENGTH * (1 + index)))),
    )
    return parse(utf8.decoder.decode(parts.pop()), parts)
  }

  function parse(text: string, parts: Uint8Array[]): unknown {
    const parsed: unknown = JSON.parse(text.slice(1))
    return text.startsWith(PLAIN) ? parsed : unpack(parsed, parts)
  }

  return { encode, decode }
}
