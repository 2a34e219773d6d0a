import { closeSync, fstatSync, fsyncSync, openSync, readSync, writeSync } from 'node:fs'
import { constants, crc32, deflateRawSync } from 'node:zlib'

/**
 * Writes an archive without a pause, for a thread of its own: with streams, thousands of small files take many times
 * as long. Sizes and places are stored so that there is no limit to them (ZIP64).
 */

const PIECE_BYTES = 2 ** 20
const VERSION = 45
const UTF8_NAMES = 0x0800
const [STORED, DEFLATED] = [0, 8]
const MOST_32 = 0xffffffff
/** Ends what was packed piece by piece. */
const LAST_BLOCK = Buffer.from([0x03, 0x00])

interface Entry {
  /** As text: a small buffer would keep alive the large one that it was cut from. */
  name: string
  method: number
  sum: number
  packedSize: number
  size: number
  /** With the kind, as systems of the Unix family have it. */
  mode: number
  time: Date
  offset: number
}

export class ZipWriter {
  private readonly file: number
  private readonly entries: Entry[] = []
  /** Copied together: a few packed bytes would keep the whole buffer alive that they came in. */
  private readonly waiting = Buffer.allocUnsafe(PIECE_BYTES)
  private waitingBytes = 0
  /** Of what is written; more may wait. */
  private position = 0
  private readonly piece = Buffer.allocUnsafe(PIECE_BYTES)

  constructor(path: string) {
    this.file = openSync(path, 'wx', 0o600)
  }

  addFolder(name: string): void {
    const entry = this.begin(`${name.replace(/\/$/, '')}/`, { mode: 0o040755, time: new Date() })
    this.put(localHeader(entry))
  }

  /** False: there is no such file any more. What is added to it from now on stays out. */
  addFile(name: string, path: string, onBytes: (count: number) => void): boolean {
    let source: number
    try {
      source = openSync(path, 'r')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return false
      throw error
    }
    try {
      const { size, mode, mtime } = fstatSync(source)
      const entry = this.begin(name, { mode: 0o100000 | (mode & 0o777), time: mtime })
      this.put(localHeader(entry))
      let isFirst = true
      while (entry.size < size) {
        const read = readSync(source, this.piece, 0, Math.min(PIECE_BYTES, size - entry.size), null)
        if (read === 0) break
        const piece = this.piece.subarray(0, read)
        entry.sum = crc32(piece, entry.sum)
        entry.size += read
        // What the first piece doesn't get smaller by, the others won't either.
        const packed = isFirst || entry.method === DEFLATED ? pack(piece) : piece
        if (isFirst && packed.length < read * 0.97) entry.method = DEFLATED
        isFirst = false
        this.putContent(entry, entry.method === DEFLATED ? packed : piece)
        onBytes(read)
      }
      if (entry.method === DEFLATED) this.putContent(entry, LAST_BLOCK)
      this.correct(entry)
      return true
    } finally {
      closeSync(source)
    }
  }

  /** It is on the disk then. */
  finish(): void {
    const start = this.end
    for (const entry of this.entries) this.put(centralHeader(entry))
    this.put(endOfArchive(this.entries.length, start, this.end - start))
    this.flush()
    fsyncSync(this.file)
  }

  close(): void {
    closeSync(this.file)
  }

  private get end(): number {
    return this.position + this.waitingBytes
  }

  private begin(name: string, facts: Pick<Entry, 'mode' | 'time'>): Entry {
    const entry = {
      name,
      method: STORED,
      sum: 0,
      packedSize: 0,
      size: 0,
      offset: this.end,
      ...facts,
    }
    this.entries.push(entry)
    return entry
  }

  private putContent(entry: Entry, bytes: Buffer): void {
    entry.packedSize += bytes.length
    this.put(bytes)
  }

  /** The header stands before the content, whose sizes are known after it. */
  private correct(entry: Entry): void {
    const header = localHeader(entry)
    if (entry.offset < this.position) writeAll(this.file, header, entry.offset)
    else header.copy(this.waiting, entry.offset - this.position)
  }

  private put(bytes: Buffer): void {
    if (this.waitingBytes + bytes.length > this.waiting.length) this.flush()
    if (bytes.length > this.waiting.length) {
      writeAll(this.file, bytes, this.position)
      this.position += bytes.length
    } else this.waitingBytes += bytes.copy(this.waiting, this.waitingBytes)
  }

  private flush(): void {
    writeAll(this.file, this.waiting.subarray(0, this.waitingBytes), this.position)
    this.position += this.waitingBytes
    this.waitingBytes = 0
  }
}

/** Goes on where the piece before has ended. */
const pack = (piece: Buffer): Buffer =>
  deflateRawSync(piece, { level: 1, finishFlush: constants.Z_SYNC_FLUSH })

/** A full disk takes a part. */
function writeAll(file: number, bytes: Buffer, position: number): void {
  for (let written = 0; written < bytes.length;) {
    written += writeSync(file, bytes, written, bytes.length - written, position + written)
  }
}

// ---- headers ------------------------------------------------------------------------------------------------------

/** Numbers one after the other, each with its width in bytes. */
function record(...fields: [width: 2 | 4 | 8, value: number][]): Buffer {
  const bytes = Buffer.alloc(fields.reduce((sum, [width]) => sum + width, 0))
  let at = 0
  for (const [width, value] of fields) {
    if (width === 8) bytes.writeBigUInt64LE(BigInt(value), at)
    else bytes.writeUIntLE(value, at, width)
    at += width
  }
  return bytes
}

const common = ({ method, sum, time, name }: Entry, extra: Buffer): Parameters<typeof record> => [
  [2, VERSION],
  [2, UTF8_NAMES],
  [2, method],
  [2, (time.getHours() << 11) | (time.getMinutes() << 5) | (time.getSeconds() >> 1)],
  [
    2,
    (Math.min(Math.max(time.getFullYear() - 1980, 0), 127) << 9) |
      ((time.getMonth() + 1) << 5) |
      time.getDate(),
  ],
  [4, sum],
  [4, MOST_32],
  [4, MOST_32],
  [2, Buffer.byteLength(name)],
  [2, extra.length],
]

function localHeader(entry: Entry): Buffer {
  const sizes = record([2, 1], [2, 16], [8, entry.size], [8, entry.packedSize])
  return Buffer.concat([record([4, 0x04034b50], ...common(entry, sizes)), Buffer.from(entry.name), sizes])
}

function centralHeader(entry: Entry): Buffer {
  const sizes = record([2, 1], [2, 24], [8, entry.size], [8, entry.packedSize], [8, entry.offset])
  const start = record(
    [4, 0x02014b50],
    [2, (3 << 8) | VERSION],
    ...common(entry, sizes),
    [2, 0],
    [2, 0],
    [2, 0],
    [4, entry.mode * 2 ** 16],
    [4, MOST_32],
  )
  return Buffer.concat([start, Buffer.from(entry.name), sizes])
}

const endOfArchive = (count: number, start: number, size: number): Buffer =>
  Buffer.concat([
    record(
      [4, 0x06064b50],
      [8, 44],
      [2, (3 << 8) | VERSION],
      [2, VERSION],
      [4, 0],
      [4, 0],
      [8, count],
      [8, count],
      [8, size],
      [8, start],
    ),
    record([4, 0x07064b50], [4, 0], [8, start + size], [4, 1]),
    record([4, 0x06054b50], [2, 0], [2, 0], [2, 0xffff], [2, 0xffff], [4, MOST_32], [4, MOST_32], [2, 0]),
  ])
