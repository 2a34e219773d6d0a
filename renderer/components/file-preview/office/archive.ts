const END_SIGNATURE = 0x06054b50
const END_MIN_BYTES = 22
const MAX_COMMENT_BYTES = 0xffff
const ENTRY_SIGNATURE = 0x02014b50
const ENTRY_MIN_BYTES = 46
const LOCAL_HEADER_BYTES = 30

const STORED = 0
const DEFLATED = 8

const MOST_UNPACKED = 300 * 1024 * 1024
const MOST_ENTRIES = 20_000

/** The file says of itself that it is more than fits into memory, or is without saying so. */
export class ArchiveTooLargeError extends Error {
  override readonly name = 'ArchiveTooLargeError'
}

/** Where the list of the archive's files ends; it stands at the very end, before a comment at most. */
export function findEndOfCentralDirectory(view: Uint8Array): number {
  const data = new DataView(view.buffer, view.byteOffset, view.byteLength)
  const last = view.length - END_MIN_BYTES
  for (let offset = last; offset >= Math.max(0, last - MAX_COMMENT_BYTES); offset -= 1) {
    if (data.getUint32(offset, true) !== END_SIGNATURE) continue
    if (offset + END_MIN_BYTES + data.getUint16(offset + 20, true) === view.length) return offset
  }
  throw new Error('DOCX preview requires a valid ZIP archive')
}

interface Entry {
  method: number
  start: number
  packed: number
  size: number
}

/** The files in an archive, unpacked one by one and never to more than they have said. */
export class Archive {
  private readonly entries = new Map<string, Entry>()

  constructor(private readonly bytes: Uint8Array<ArrayBuffer>) {
    const end = findEndOfCentralDirectory(bytes)
    const data = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
    let total = 0
    for (let at = data.getUint32(end + 16, true); at + ENTRY_MIN_BYTES <= end;) {
      if (data.getUint32(at, true) !== ENTRY_SIGNATURE) break
      const nameLength = data.getUint16(at + 28, true)
      const size = data.getUint32(at + 24, true)
      total += size
      if (total > MOST_UNPACKED || this.entries.size === MOST_ENTRIES) {
        throw new ArchiveTooLargeError('The archive unpacks to too much')
      }
      const name = new TextDecoder().decode(
        bytes.subarray(at + ENTRY_MIN_BYTES, at + ENTRY_MIN_BYTES + nameLength),
      )
      this.entries.set(name, {
        method: data.getUint16(at + 10, true),
        start: data.getUint32(at + 42, true),
        packed: data.getUint32(at + 20, true),
        size,
      })
      at += ENTRY_MIN_BYTES + nameLength + data.getUint16(at + 30, true) + data.getUint16(at + 32, true)
    }
  }

  has(name: string): boolean {
    return this.entries.has(name)
  }

  async read(name: string): Promise<Uint8Array<ArrayBuffer> | undefined> {
    const entry = this.entries.get(name)
    if (!entry) return undefined
    const content = new Uint8Array(entry.size)
    let length = 0
    for await (const piece of this.unpack(name, entry)) {
      content.set(piece, length)
      length += piece.length
    }
    return content.subarray(0, length)
  }

  async readText(name: string): Promise<string | undefined> {
    const content = await this.read(name)
    return content && new TextDecoder().decode(content)
  }

  /** Unpacks everything once, for readers that take whatever comes. */
  async verify(): Promise<void> {
    for (const [name, entry] of this.entries) {
      // oxlint-disable-next-line no-unused-vars -- only its length matters, and `unpack` looks at that.
      for await (const _piece of this.unpack(name, entry));
    }
  }

  private async *unpack(name: string, { method, start, packed, size }: Entry): AsyncGenerator<Uint8Array> {
    const { bytes } = this
    if (start + LOCAL_HEADER_BYTES > bytes.length) throw new Error(`The archive is damaged: ${name}`)
    const header = new DataView(bytes.buffer, bytes.byteOffset + start)
    const from = start + LOCAL_HEADER_BYTES + header.getUint16(26, true) + header.getUint16(28, true)
    const data = new Blob([bytes.subarray(from, from + packed)]).stream()
    if (method !== STORED && method !== DEFLATED) throw new Error(`Unknown packing of ${name}: ${method}`)
    const stream = method === STORED ? data : data.pipeThrough(new DecompressionStream('deflate-raw'))
    let length = 0
    for await (const piece of stream as unknown as AsyncIterable<Uint8Array>) {
      length += piece.length
      if (length > size) throw new ArchiveTooLargeError(`${name} unpacks to more than it says`)
      yield piece
    }
  }
}
