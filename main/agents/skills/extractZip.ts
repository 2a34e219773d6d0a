import { createWriteStream } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'

import { type Entry, openPromise, validateFileName } from 'yauzl'

import { decodeTextWithAutoEncoding } from '../../files/textDecoding'

const MB = 1024 * 1024
export const MAX_ZIP_BYTES = 50 * MB
export const MAX_SKILL_BYTES = 200 * MB
const MAX_ENTRIES = 5000

const LINK = 0o120000

/** Unpacks nothing unless all of it stays in the folder and within the limits. Links are left out. */
export async function extractZip(file: string, folder: string): Promise<void> {
  const { size: packed } = await fs.stat(file)
  if (packed > MAX_ZIP_BYTES) throw new Error(`ZIP too large: ${packed} bytes exceeds ${MAX_ZIP_BYTES}`)
  const zip = await openPromise(file, { autoClose: false })
  try {
    const entries: Entry[] = []
    let size = 0
    // The library refuses names that lead out of the folder, and entries that are larger than they say.
    for await (const entry of zip.eachEntry()) {
      entries.push(entry)
      size += entry.uncompressedSize
      if (size > MAX_SKILL_BYTES) throw new Error(`ZIP too large: ${size} bytes exceeds ${MAX_SKILL_BYTES}`)
      if (entries.length > MAX_ENTRIES) {
        throw new Error(`ZIP has too many files: ${entries.length} exceeds ${MAX_ENTRIES}`)
      }
    }
    await readUnmarkedNames(entries)
    for (const entry of entries) {
      const target = path.join(folder, entry.fileName)
      const isFolder = entry.fileName.endsWith('/')
      await fs.mkdir(isFolder ? target : path.dirname(target), { recursive: true })
      const mode = entry.externalFileAttributes >>> 16
      if (isFolder || (mode & 0o170000) === LINK) continue
      const output = createWriteStream(target, { flags: 'wx', mode: mode & 0o111 ? 0o755 : 0o644 })
      await pipeline(await zip.openReadStreamPromise(entry), output)
    }
  } finally {
    zip.close()
  }
}

const IS_UTF8 = 0x800
const UNICODE_NAME = 0x7075

/** macOS writes UTF-8 without saying so, and Windows the old encoding of its language: "模板.md" would be "─ú░σ.md". */
async function readUnmarkedNames(entries: readonly Entry[]): Promise<void> {
  const unmarked = entries.filter(
    ({ generalPurposeBitFlag, extraFields, fileNameRaw }) =>
      (generalPurposeBitFlag & IS_UTF8) === 0 &&
      extraFields.every(({ id }) => id !== UNICODE_NAME) &&
      fileNameRaw.some((byte) => byte >= 0x80),
  )
  const lines = unmarked.flatMap(({ fileNameRaw }) => [fileNameRaw, Buffer.from('\n')])
  const names = (await decodeTextWithAutoEncoding(Buffer.concat(lines))).split('\n')
  for (const [index, entry] of unmarked.entries()) {
    const name = names[index]!.replaceAll('\\', '/') // Old programs of Windows write folders so.
    const fault = validateFileName(name)
    if (fault) throw new Error(fault)
    entry.fileName = name
  }
}
