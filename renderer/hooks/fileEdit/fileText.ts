import type { FileHandle, FileVersion } from '@shared/data/file'
import { findSameEnds } from '@shared/utils/findSameEnds'
import { toLineFeeds } from '@shared/utils/toLineFeeds'

import { ipcApi } from '@renderer/services/ipcApi'

export const MAX_EDITABLE_BYTES = 2 * 1024 * 1024

/** "mixed": the text keeps them as they are, and so must its editor. */
type LineEnding = 'lf' | 'crlf' | 'mixed'

interface FileText {
  /** With "\n" between the lines, whatever the file has, unless its line ends are mixed. */
  content: string
  lineEnding: LineEnding
  /** Whether the file begins with the byte-order mark of UTF-8. */
  hasBom: boolean
}
export interface FileTextSnapshot extends FileText {
  version: FileVersion
}

/** The file can't be edited without changing what the user didn't touch. */
export class UnsupportedFileTextError extends Error {
  override readonly name = 'UnsupportedFileTextError'

  constructor(readonly reason: 'encoding' | 'mixed-line-endings' | 'size') {
    super(`This text can't be edited: ${reason}`)
  }
}

const BOM = [0xef, 0xbb, 0xbf]

export function decodeFileText(bytes: Uint8Array, acceptsMixedLineEnds = false): FileText {
  const hasBom = BOM.every((byte, index) => bytes[index] === byte)
  const text = decodeStrictly(hasBom ? bytes.subarray(BOM.length) : bytes)
  const isCrlf = text.includes('\r\n')
  const rest = text.replaceAll('\r\n', '')
  if (rest.includes('\r') || (isCrlf && rest.includes('\n'))) {
    if (acceptsMixedLineEnds) return { content: text, lineEnding: 'mixed', hasBom }
    throw new UnsupportedFileTextError('mixed-line-endings')
  }
  return { content: text.replaceAll('\r\n', '\n'), lineEnding: isCrlf ? 'crlf' : 'lf', hasBom }
}

function decodeStrictly(bytes: Uint8Array): string {
  let text: string
  try {
    // A second mark would be part of the text.
    text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    throw new UnsupportedFileTextError('encoding')
  }
  if (text.includes('\0')) throw new UnsupportedFileTextError('encoding')
  return text
}

/** What has changed between two texts, with its place in the file that holds the first one. */
export function findEdit(
  before: string,
  after: string,
  { lineEnding, hasBom }: FileText,
): { at: number; removed: string; added: string } {
  const [head, tail] = findSameEnds(before, after)
  const asInFile = (text: string) => (lineEnding === 'crlf' ? text.replaceAll('\n', '\r\n') : text)
  return {
    at: Number(hasBom) + asInFile(before.slice(0, head)).length,
    removed: asInFile(before.slice(head, before.length - tail)),
    added: asInFile(after.slice(head, after.length - tail)),
  }
}

export function encodeFileText(
  content: string,
  lineEnding: LineEnding,
  hasBom: boolean,
): Uint8Array<ArrayBuffer> {
  const plain = lineEnding === 'mixed' ? content : toLineFeeds(content)
  const text = lineEnding === 'crlf' ? plain.replaceAll('\n', '\r\n') : plain
  const start = hasBom ? BOM.length : 0
  // `encode` takes several times as long, and memory that is never written costs nothing.
  const room = new Uint8Array(start + 3 * text.length)
  if (hasBom) room.set(BOM)
  return room.subarray(0, start + new TextEncoder().encodeInto(text, room.subarray(start)).written)
}

/** A large file is refused before it is read. */
export async function readFile(
  handle: FileHandle,
  acceptsMixedLineEnds?: boolean,
): Promise<FileTextSnapshot> {
  const metadata = await ipcApi.request('file.get_metadata', handle)
  if (metadata && metadata.size > MAX_EDITABLE_BYTES) throw new UnsupportedFileTextError('size')
  const options = { mode: 'full', encoding: 'binary' } as const
  const { content, version } = await ipcApi.request('file.read', { handle, options })
  const bytes = content as Uint8Array
  if (bytes.length > MAX_EDITABLE_BYTES) throw new UnsupportedFileTextError('size')
  return { ...decodeFileText(bytes, acceptsMixedLineEnds), version }
}
