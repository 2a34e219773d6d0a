import { setImmediate } from 'node:timers/promises'

/** Chunk size of texts and bytes that is processed within a few milliseconds. */
const SLICE = 256 * 1024

/** Yields bytes in chunks, with the thread free for other work between them. */
export async function* inSlices(bytes: Uint8Array, length = SLICE): AsyncGenerator<Uint8Array> {
  for (let start = 0; start < bytes.length; start += length) {
    if (start) await setImmediate()
    yield bytes.subarray(start, start + length)
  }
}

/** Yields the UTF-8 bytes of a text in chunks, in the same way. */
export async function* encodeInSlices(text: string): AsyncGenerator<Uint8Array> {
  for (let start = 0; start < text.length;) {
    if (start) await setImmediate()
    let end = start + SLICE
    // The halves of a surrogate pair make sense only together.
    if (isHighSurrogate(text.charCodeAt(end - 1))) end += 1
    yield Buffer.from(text.slice(start, end))
    start = end
  }
}

const isHighSurrogate = (unit: number) => unit >= 0xd800 && unit < 0xdc00

/** Decodes bytes to text in chunks, in the same way. Throws for an unknown encoding. */
export async function* decodeInSlices(
  bytes: Uint8Array,
  encoding: string,
  options?: TextDecoderOptions,
): AsyncGenerator<string> {
  const decoder = new TextDecoder(encoding, options)
  for await (const piece of inSlices(bytes)) yield decoder.decode(piece, { stream: true })
  yield decoder.decode()
}

export async function joinPieces(pieces: AsyncIterable<string>): Promise<string> {
  let text = ''
  for await (const piece of pieces) text += piece
  return text
}
