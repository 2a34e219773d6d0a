import { readFile } from 'node:fs/promises'
import { inflateSync } from 'node:zlib'

const SIGNATURE_LENGTH = 8
const COLOURS_WITH_ALPHA = 6
const PIXEL = 4

/** Width, height and pixels (alpha, red, green, blue) of a PNG file of the plain kind: 8 bits, RGBA, not interlaced. */
export async function readIcon(file: string): Promise<[width: number, height: number, pixels: Buffer]> {
  const png = await readFile(file)
  const chunks: Buffer[] = []
  for (let offset = SIGNATURE_LENGTH; offset < png.length; offset += 12 + png.readUInt32BE(offset)) {
    const data = png.subarray(offset + 8, offset + 8 + png.readUInt32BE(offset))
    if (png.toString('latin1', offset + 4, offset + 8) === 'IDAT') chunks.push(data)
  }
  const [width, height] = [png.readUInt32BE(16), png.readUInt32BE(20)]
  const isPlain = png[24] === 8 && png[25] === COLOURS_WITH_ALPHA && png[28] === 0
  if (!isPlain) throw new Error(`${file} is no PNG file with 8 bits for each of red, green, blue and alpha`)

  const packed = inflateSync(Buffer.concat(chunks))
  const line = width * PIXEL
  const pixels = Buffer.alloc(line * height)
  for (let y = 0; y < height; y++) {
    const filter = packed[y * (line + 1)]!
    for (let x = 0; x < line; x++) {
      const at = y * line + x
      const left = x < PIXEL ? 0 : pixels[at - PIXEL]!
      const above = y === 0 ? 0 : pixels[at - line]!
      const corner = x < PIXEL || y === 0 ? 0 : pixels[at - line - PIXEL]!
      pixels[at] = packed[y * (line + 1) + 1 + x]! + predict(filter, left, above, corner)
    }
  }
  for (let at = 0; at < pixels.length; at += PIXEL) {
    const [red, green, blue, alpha] = pixels.subarray(at, at + PIXEL)
    pixels.set([alpha!, red!, green!, blue!], at)
  }
  return [width, height, pixels]
}

/** What the format expects of a byte by those before it; the file holds the difference. */
function predict(filter: number, left: number, above: number, corner: number): number {
  if (filter === 1) return left
  if (filter === 2) return above
  if (filter === 3) return (left + above) >> 1
  if (filter !== 4) return 0
  const guess = left + above - corner
  const distances = [left, above, corner].map((value) => Math.abs(guess - value))
  return [left, above, corner][distances.indexOf(Math.min(...distances))]!
}
