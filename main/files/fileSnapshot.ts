import fs from 'node:fs/promises'
import { Readable } from 'node:stream'

/** A file as it was when it was opened, also after its path leads elsewhere. The caller closes it. */
export interface ReadableFileSnapshot {
  readonly dev: number
  readonly ino: number
  /** In whole milliseconds. */
  readonly modifiedAt: number
  readonly size: number
  /** The first `bytes` bytes, by default all. Several streams may run at once. */
  createReadStream(bytes?: number): Readable
  close(): Promise<void>
}

/** Refuses everything but a plain file, a link to one included. */
export async function openReadableFileSnapshot(file: string): Promise<ReadableFileSnapshot> {
  const expected = await fs.lstat(file)
  if (!expected.isFile()) throw new Error('Snapshot source is not a regular file')
  const handle = await fs.open(file)
  try {
    const opened = await handle.stat()
    if (!opened.isFile() || opened.dev !== expected.dev || opened.ino !== expected.ino) {
      throw new Error('Snapshot source changed before it could be opened')
    }
    const { dev, ino, mtimeMs, size } = opened
    return {
      dev,
      ino,
      modifiedAt: Math.floor(mtimeMs),
      size,
      createReadStream(bytes = size) {
        if (!Number.isSafeInteger(bytes) || bytes < 0 || bytes > size) {
          throw new RangeError('Snapshot read length is outside the opened file')
        }
        return Readable.from(readPieces(handle, bytes), { objectMode: false })
      },
      close: () => handle.close(),
    }
  } catch (error) {
    await handle.close().catch(() => {}) // The first failure says more.
    throw error
  }
}

const PIECE = 256 * 1024

async function* readPieces(handle: fs.FileHandle, end: number): AsyncGenerator<Uint8Array> {
  for (let position = 0; position < end;) {
    const length = Math.min(PIECE, end - position)
    const { buffer, bytesRead } = await handle.read(Buffer.allocUnsafe(length), 0, length, position)
    if (bytesRead === 0) return
    yield buffer.subarray(0, bytesRead)
    position += bytesRead
  }
}
