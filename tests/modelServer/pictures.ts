/** Width and height of a PNG or a JPEG in base64; nothing of any other picture. */
export function sizeOfPicture(base64: string): number[] {
  const bytes = Buffer.from(base64, 'base64')
  if (bytes.toString('latin1', 1, 4) === 'PNG') return [bytes.readUInt32BE(16), bytes.readUInt32BE(20)]
  if (bytes.readUInt16BE(0) !== 0xffd8) return [0]
  // A JPEG is a row of segments, each with its length; one of a few kinds tells the size.
  for (let at = 2; at < bytes.length - 8; at += 2 + bytes.readUInt16BE(at + 2)) {
    if (/^[\xc0-\xc3\xc5-\xc7\xc9-\xcb\xcd-\xcf]$/.test(String.fromCharCode(bytes[at + 1]!)))
      return [bytes.readUInt16BE(at + 5), bytes.readUInt16BE(at + 7)]
  }
  return [0]
}
