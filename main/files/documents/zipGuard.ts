import { inflateRawSync } from 'node:zlib'

const MOST_UNPACKED = 300 * 1024 * 1024

const END = 0x06054b50
const ENTRY = 0x02014b50
const DEFLATED = 8

/**
 * Whether an archive unpacks to something that fits into memory. Readers unpack whatever they get: a file of 1 MB may
 * hold a gigabyte, and may say that it doesn't.
 */
export function unpacksSafely(zip: Uint8Array): boolean {
  const bytes = Buffer.from(zip.buffer, zip.byteOffset, zip.byteLength)
  const end = bytes.lastIndexOf(Buffer.from('PK\x05\x06', 'latin1'))
  if (end < 0 || end + 22 > bytes.length || bytes.readUInt32LE(end) !== END) return true // No archive: the reader says so.
  // Only what has more parts or bytes than these numbers can hold says elsewhere where its list begins.
  if ([4, 6, 8, 10].some((at) => bytes.readUInt16LE(end + at) === 0xffff)) return false
  if ([12, 16].some((at) => bytes.readUInt32LE(end + at) === 0xffffffff)) return false
  const declared = bytes.readUInt32LE(end + 16)
  // Other bytes may stand before an archive. Readers then shift all its offsets, some of them only when they must.
  const shift = end - bytes.readUInt32LE(end + 12) - declared
  return [...new Set([0, shift])].every((by) => fits(bytes, { from: declared + by, end, shift: by }))
}

/** `from`: where the list of the parts begins. */
function fits(bytes: Buffer, { from, end, shift }: { from: number; end: number; shift: number }): boolean {
  let total = 0
  const parts: { start: number; packed: number; size: number }[] = []
  for (let at = from; at >= 0 && at + 46 <= end && bytes.readUInt32LE(at) === ENTRY;) {
    const method = bytes.readUInt16LE(at + 10)
    const [packed, size] = [bytes.readUInt32LE(at + 20), bytes.readUInt32LE(at + 24)]
    total += size
    if (total > MOST_UNPACKED) return false
    if (method === DEFLATED) parts.push({ start: bytes.readUInt32LE(at + 42) + shift, packed, size })
    at += 46 + bytes.readUInt16LE(at + 28) + bytes.readUInt16LE(at + 30) + bytes.readUInt16LE(at + 32)
  }
  return parts.every(({ start, packed, size }) => {
    if (start < 0 || start + 30 > bytes.length) return true
    const data = start + 30 + bytes.readUInt16LE(start + 26) + bytes.readUInt16LE(start + 28)
    try {
      inflateRawSync(bytes.subarray(data, data + packed), { maxOutputLength: size + 1 })
      return true
    } catch (error) {
      // Damaged parts are for the reader to report.
      return (error as NodeJS.ErrnoException).code !== 'ERR_BUFFER_TOO_LARGE'
    }
  })
}
