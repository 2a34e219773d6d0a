import { createReadStream } from 'node:fs'
import fs from 'node:fs/promises'
import { Readable, Writable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'
import { callbackify } from 'node:util'

import { commitOrAbort, type PreparedAtomicWrite, TemporaryFile, type WriteOptions } from './atomicWrite'

/**
 * Returns a stream for the new content of a file. When it is complete, the callback gets the prepared write, and the
 * stream finishes once the callback has. A stream that fails or is destroyed leaves nothing behind.
 */
export function createPreparedAtomicWriteStream(
  target: string,
  onPrepared: (prepared: PreparedAtomicWrite) => unknown,
  options?: WriteOptions,
): Writable {
  return new PreparedWriteStream(target, onPrepared, options)
}

/** Returns a stream that replaces the target when it finishes; `abort` discards what was written. */
export function createAtomicWriteStream(target: string): AtomicWriteStream {
  return new AtomicWriteStream(target, (prepared) => prepared.commit())
}

export const prepareAtomicCopy = (source: string, target: string): Promise<PreparedAtomicWrite> =>
  prepareAtomicCopyStream(source, target)

export async function prepareAtomicCopyStream(
  source: string,
  target: string,
  signal?: AbortSignal,
  options?: WriteOptions,
): Promise<PreparedAtomicWrite> {
  const prepared = await collect(createReadStream(source, { highWaterMark: PIECE }), target, signal, options)
  if (!prepared) throw new Error(`Atomic copy to ${target} finished without a prepared write`)
  return prepared
}

const MAX_REDIRECTS = 5

/**
 * Downloads a file as a prepared write. `check` throws for a URL that must not be requested; redirects are checked,
 * too.
 */
export async function prepareAtomicDownload(
  url: string,
  target: string,
  check: (url: string) => unknown = () => {},
): Promise<PreparedAtomicWrite> {
  const response = await follow(url, check, MAX_REDIRECTS)
  if (!response.ok) {
    await response.body?.cancel()
    throw new Error(`download(${url}): HTTP ${response.status} ${response.statusText}`)
  }
  if (!response.body) throw new Error(`download(${url}): response has no body`)
  const prepared = await collect(Readable.fromWeb(response.body as ReadableStream), target)
  if (!prepared) throw new Error(`download(${url}): stream finished without a prepared write`)
  return prepared
}

async function follow(
  url: string,
  check: (url: string) => unknown,
  redirectsLeft: number,
): Promise<Response> {
  await check(url)
  const response = await fetch(url, { redirect: 'manual' })
  const next = response.status < 400 && response.headers.get('location')
  if (!next || redirectsLeft === 0) return response
  await response.body?.cancel()
  return follow(new URL(next, url).href, check, redirectsLeft - 1)
}

/** Copies a file atomically. The copy is executable if the source is. */
export async function copy(source: string, destination: string, signal?: AbortSignal): Promise<void> {
  const { mode } = await fs.stat(source)
  // The copy is always writable, because Windows could never replace a read-only one.
  await commitOrAbort(await prepareAtomicCopyStream(source, destination, signal, { mode: mode | 0o200 }))
}

const PIECE = 256 * 1024

async function collect(
  source: Readable,
  target: string,
  signal?: AbortSignal,
  options?: WriteOptions,
): Promise<PreparedAtomicWrite | undefined> {
  let prepared: PreparedAtomicWrite | undefined
  const stream = new PreparedWriteStream(target, (result) => (prepared = result), options)
  try {
    await pipeline(source, stream, { signal })
  } catch (error) {
    await stream.untilClosed() // The temporary file is gone when the caller hears of the failure.
    throw error
  }
  return prepared
}

type Done = (error?: Error | null) => void

class PreparedWriteStream extends Writable {
  private file: TemporaryFile | undefined

  constructor(
    private readonly target: string,
    private readonly onPrepared: (prepared: PreparedAtomicWrite) => unknown,
    private readonly options: WriteOptions = {},
  ) {
    super({ highWaterMark: 4 * PIECE })
  }

  untilClosed(): Promise<void> {
    return new Promise((resolve) => (this.closed ? resolve() : this.once('close', resolve)))
  }

  override _construct(done: Done): void {
    callbackify(async () => {
      this.file = await TemporaryFile.create(this.target, this.options.mode)
    })(done)
  }

  override _write(bytes: Uint8Array, _encoding: string, done: Done): void {
    callbackify(() => this.file!.write(bytes))(done)
  }

  override _final(done: Done): void {
    callbackify(async () => {
      await this.onPrepared(await this.file!.finish())
      this.file = undefined
    })(done)
  }

  override _destroy(error: Error | null, done: Done): void {
    callbackify(async () => this.file?.discard())(() => done(error))
  }
}

class AtomicWriteStream extends PreparedWriteStream {
  /** Discards what was written. Resolves when the temporary file is removed. */
  abort(): Promise<void> {
    this.destroy()
    return this.untilClosed()
  }
}
