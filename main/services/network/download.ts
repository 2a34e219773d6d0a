import { createWriteStream } from 'node:fs'
import type { Hash } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'

/** A connection over which nothing comes any more tells nobody. */
export const STALL_MS = 60_000

export type OnProgress = (progress: number) => void

/** What a file must be: its size, if it is known, and the sum that was published for it. */
export interface Published {
  size?: number
  sum: string
  createHash(): Hash
}

/** What came is not what was published. */
export class DamagedDownload extends Error {}

/** A file as it was published, or none. */
export async function download(
  url: string,
  file: string,
  { size, sum, createHash: create }: Published,
  onProgress: OnProgress,
): Promise<void> {
  const stalled = new AbortController()
  const timer = setTimeout(() => stalled.abort(new Error(`Nothing comes any more from ${url}`)), STALL_MS)
  try {
    const response = await fetch(url, { signal: stalled.signal })
    if (!response.ok || !response.body) throw new Error(`HTTP ${response.status} for ${url}`)
    const total = size ?? Number(response.headers.get('content-length'))
    const hash = create()
    let loaded = 0
    async function* watch(chunks: AsyncIterable<Uint8Array>) {
      for await (const chunk of chunks) {
        timer.refresh()
        hash.update(chunk)
        loaded += chunk.length
        if (size !== undefined && loaded > size) throw new Error(`${url} is larger than its publisher says`)
        if (total) onProgress(Math.min(1, loaded / total))
        yield chunk
      }
    }
    await fs.mkdir(path.dirname(file), { recursive: true })
    await pipeline(response.body, watch, createWriteStream(file))
    if (hash.digest('hex') !== sum) throw new DamagedDownload(`${url} is not what its publisher says it is`)
  } finally {
    clearTimeout(timer)
  }
}
