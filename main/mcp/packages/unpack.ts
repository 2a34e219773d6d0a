import { createWriteStream } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'

import { type Entry, fromBufferPromise, type ZipFile } from 'yauzl'

const MANIFEST = 'manifest.json'
const MAX_UNPACKED_BYTES = 1024 * 1024 * 1024
const MAX_MANIFEST_BYTES = 1024 * 1024

/** An archive whose entries all stay inside the folder into which it is unpacked, and within its limits. */
export interface Archive {
  /** Nothing when there is none. */
  readManifest(): Promise<string | undefined>
  unpackTo(folder: string): Promise<void>
}

export async function openArchive(bytes: Uint8Array): Promise<Archive> {
  const zip = await fromBufferPromise(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength))
  const entries: Entry[] = []
  let size = 0
  // The library refuses names that lead out of the folder, and entries that are larger than they say.
  for await (const entry of zip.eachEntry()) {
    size += entry.uncompressedSize
    if (size > MAX_UNPACKED_BYTES) throw new Error('The package is too large when it is unpacked')
    entries.push(entry)
  }
  return {
    async readManifest() {
      const entry = entries.find(({ fileName }) => fileName === MANIFEST)
      if (!entry) return undefined
      if (entry.uncompressedSize > MAX_MANIFEST_BYTES) throw new Error(`${MANIFEST} is too large`)
      return text(await zip.openReadStreamPromise(entry))
    },
    async unpackTo(folder) {
      for (const entry of entries) await unpack(zip, entry, folder)
    },
  }
}

async function unpack(zip: ZipFile, entry: Entry, folder: string): Promise<void> {
  const target = path.join(folder, entry.fileName)
  const isFolder = entry.fileName.endsWith('/')
  await fs.mkdir(isFolder ? target : path.dirname(target), { recursive: true })
  const mode = entry.externalFileAttributes >>> 16
  // A link could lead a later entry, or the server, out of the folder. Servers run without them.
  if (isFolder || (mode & 0o170000) === 0o120000) return
  const file = createWriteStream(target, { flags: 'wx', mode: mode & 0o111 ? 0o755 : 0o644 })
  await pipeline(await zip.openReadStreamPromise(entry), file)
}
