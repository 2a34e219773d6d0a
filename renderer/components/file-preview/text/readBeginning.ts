import { createFilePathHandle, type FileVersion, isSameVersion } from '@shared/data/file'

import { ipcApi } from '@renderer/services/ipcApi'

const PIECE = 1024 * 1024

/** At most the first `limit` bytes of a file, piece by piece; all pieces are of the same version. */
export async function readBeginning(path: string, limit: number): Promise<Uint8Array<ArrayBuffer>> {
  const pieces: Uint8Array<ArrayBuffer>[] = []
  let expected: FileVersion | undefined
  for (let offset = 0; offset < limit; offset += PIECE) {
    const { content, version } = await ipcApi.request('file.read', {
      handle: createFilePathHandle(path),
      options: { mode: 'range', offset, length: Math.min(PIECE, limit - offset) },
    })
    expected ??= version
    if (!isSameVersion(expected, version)) throw new Error(`File changed while reading: ${path}`)
    pieces.push(content as Uint8Array<ArrayBuffer>)
    if (offset + PIECE >= version.size) break
  }
  return new Uint8Array(await new Blob(pieces).arrayBuffer())
}

/** The text of the beginning of a file: the last letter may be cut in two, and the encoding may be an old one. */
export async function decodeBeginning(bytes: Uint8Array): Promise<string> {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true })
  } catch {
    const { default: chardet } = await import('chardet')
    return new TextDecoder(chardet.detect(bytes.subarray(0, 64 * 1024)) ?? 'utf-8').decode(bytes, {
      stream: true,
    })
  }
}
