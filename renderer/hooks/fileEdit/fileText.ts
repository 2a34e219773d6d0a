import type { FileHandle, FileVersion } from '@shared/data/file'
import { findSameEnds } from '@shared/utils/findSameEnds'
import { toLineFeeds } from '@shared/utils/toLineFeeds'

import { ipcApi } from '@renderer/services/ipcApi'

export const MAX_EDITABLE_BYTES = 2 * 1024 * 1024

/** "mixed": the text contains the line endings of the file, and its editor has to preserve them. */
type LineEnding = 'lf' | 'crlf' | 'mixed'

interface FileText {
  /** The text with line feeds only, whatever the file has, unless its line endings are mixed. */
  content: string
  lineEnding: LineEnding
  /** Whether the file begins with the byte-order mark of UTF-8. */
  hasBom: boolean
}
export interface FileTextSnapshot extends FileText {
  version: FileVersion
}

/** Thrown for a file that can't be edited without changing what the user didn't touch. */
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
    // A second byte-order mark is part of the text.
    text = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    throw new UnsupportedFileTextError('encoding')
  }
  if (text.includes('\0')) throw new UnsupportedFileTextError('encoding')
  return text
}

/** Finds the change between two texts, with its position in the file that contains the first one. */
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
  // `encode` takes several times as long as `encodeInto`, and unused memory costs nothing.
  const room = new Uint8Array(start + 3 * text.length)
  if (hasBom) room.set(BOM)
  return room.subarray(0, start + new TextEncoder().encodeInto(text, room.subarray(start)).written)
}

/** Reads a text file for editing. One that is too large is rejected before it is read. */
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
