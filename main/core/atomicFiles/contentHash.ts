import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'

/** Takes the bytes of a file piece by piece. */
export interface ContentHasher {
  update(bytes: Uint8Array): void
  digest(): string
}

/** The one way to every stored content hash: the SHA-256 of the bytes in hexadecimal digits. */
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

/** Large enough to be quick, small enough that the thread is free again within a millisecond. */
const PIECE = 256 * 1024
