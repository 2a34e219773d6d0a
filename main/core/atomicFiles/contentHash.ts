import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'

/** Hashes the bytes of a file chunk by chunk. */
export interface ContentHasher {
  update(bytes: Uint8Array): void
  digest(): string
}

/** Creates the hasher for all stored content hashes: the SHA-256 of the bytes in hexadecimal digits. */
export function createContentHasher(): ContentHasher {
  const hash = createHash('sha256')
  return { update: (bytes) => void hash.update(bytes), digest: () => hash.digest('hex') }
}

export function createContentHasherDigest(bytes: Uint8Array): string {
  const hasher = createContentHasher()
  hasher.update(bytes)
  return hasher.digest()
}

export async function hash(file: string): Promise<string> {
  return (await hashWithSize(file)).contentHash
}

export async function hashWithSize(
  file: string,
  signal?: AbortSignal,
): Promise<{ contentHash: string; size: number }> {
  signal?.throwIfAborted()
  const hasher = createContentHasher()
  let size = 0
  try {
    for await (const piece of createReadStream(file, { highWaterMark: PIECE, signal })) {
      hasher.update(piece as Buffer)
      size += (piece as Buffer).length
    }
  } catch (error) {
    signal?.throwIfAborted()
    throw error
  }
  return { contentHash: hasher.digest(), size }
}

/** Chunk size: large enough to be quick, small enough that the thread is free again within a millisecond. */
const PIECE = 256 * 1024
