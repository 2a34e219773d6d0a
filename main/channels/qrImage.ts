import { crc32, deflateSync } from 'node:zlib'

import { encode } from 'uqr'

const PIXELS_PER_MODULE = 8

/** A code to scan, as a PNG in black and white. */
export function renderQrImage(text: string): Buffer {
  const { data: modules, size } = encode(text, { border: 2 })
  const width = size * PIXELS_PER_MODULE
  const rows = modules.flatMap((row) => {
    // Before each row stands how it is filtered: not at all.
    const line = Buffer.from([
      0,
      ...row.flatMap((isDark) => Array(PIXELS_PER_MODULE).fill(isDark ? 0 : 255) as number[]),
    ])
    return Array<Buffer>(PIXELS_PER_MODULE).fill(line)
  })
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(width, 4)
  header[8] = 8 // Bits of a pixel; all else, also the colours, is 0: shades of grey.
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
  return Buffer.concat([
    signature,
    chunkOf('IHDR', header),
    chunkOf('IDAT', deflateSync(Buffer.concat(rows))),
    chunkOf('IEND', Buffer.alloc(0)),
  ])
}

function chunkOf(type: string, data: Buffer): Buffer {
  const content = Buffer.concat([Buffer.from(type, 'latin1'), data])
  const [length, checksum] = [Buffer.alloc(4), Buffer.alloc(4)]
  length.writeUInt32BE(data.length)
  checksum.writeUInt32BE(crc32(content))
  return Buffer.concat([length, content, checksum])
}
