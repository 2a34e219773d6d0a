import { type FileVersion, isSameVersion } from '@shared/data/file'

import { readFileVersion } from '../core/atomicFiles/fileVersion'
import { read, readChunk } from './fileOperations'
import { mimeTypeOf } from '../core/mimeTypes'

const CONSISTENT_READ_MAX_ATTEMPTS = 3

export type ReadEncoding = 'text' | 'base64' | 'binary'

export interface ReadResult<Content = string | Uint8Array<ArrayBuffer>> {
  content: Content
  mime: string
  /** The one that the content belongs to: a draft is later written only over these very bytes. */
  version: FileVersion
}

export function readByPath(file: string, encoding: 'text' | 'base64'): Promise<ReadResult<string>>
export function readByPath(file: string, encoding: 'binary'): Promise<ReadResult<Uint8Array<ArrayBuffer>>>
export function readByPath(file: string, encoding?: ReadEncoding): Promise<ReadResult>
export function readByPath(file: string, encoding: ReadEncoding = 'text'): Promise<ReadResult> {
  return untilConsistent<string | Uint8Array<ArrayBuffer>>(file, async ({ size }) => {
    if (encoding === 'text') {
      const mime = mimeTypeOf(file)
      return {
        content: await read(file),
        mime: mime === 'application/octet-stream' ? 'text/plain' : mime,
      }
    }
    if (encoding === 'base64') {
      const { data: content, mime } = await read(file, { encoding })
      return { content, mime }
    }
    const { data: content, mime } = await read(file, { encoding })
    return content.length === size && { content: content as Uint8Array<ArrayBuffer>, mime }
  })
}

/** At most `length` bytes. Who reads a file in parts compares their versions. */
export function readChunkByPath(
  file: string,
  offset: number,
  length: number,
): Promise<ReadResult<Uint8Array<ArrayBuffer>>> {
  return untilConsistent(file, async ({ size }) => ({
    content: await readChunk(file, offset, Math.min(length, Math.max(0, size - offset))),
    mime: mimeTypeOf(file),
  }))
}

/** Reads again when the file has changed meanwhile. */
async function untilConsistent<Content>(
  file: string,
  attempt: (version: FileVersion) => Promise<{ content: Content; mime: string } | false>,
): Promise<ReadResult<Content>> {
  for (let left = CONSISTENT_READ_MAX_ATTEMPTS; left > 0; left -= 1) {
    const before = await readFileVersion(file)
    const result = await attempt(before)
    const version = await readFileVersion(file)
    if (result && isSameVersion(before, version)) return { ...result, version }
  }
  throw new Error(`File changed while reading: ${file}`)
}
