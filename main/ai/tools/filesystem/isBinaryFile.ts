import fs from 'node:fs/promises'

const SNIFF_BYTES = 4096

/** By its beginning. What can't be read isn't binary: the reading itself says why. */
export async function isBinaryFile(file: string): Promise<boolean> {
  let bytes: Buffer
  try {
    const handle = await fs.open(file)
    try {
      const { buffer, bytesRead } = await handle.read(Buffer.alloc(SNIFF_BYTES), 0, SNIFF_BYTES, 0)
      bytes = buffer.subarray(0, bytesRead)
    } finally {
      await handle.close()
    }
  } catch {
    return false
  }
  const zeros = [0, 0]
  let strange = 0
  bytes.forEach((byte, index) => {
    if (byte === 0) zeros[index % 2]! += 1
    else if ((byte < 32 && byte !== 9 && byte !== 10 && byte !== 13) || byte === 127) strange += 1
  })
  const [even = 0, odd = 0] = zeros
  // Half of every Latin letter in UTF-16 is a zero.
  if (even / Math.ceil(bytes.length / 2) > 0.7 || odd / Math.floor(bytes.length / 2) > 0.7) return false
  return even + odd > bytes.length * 0.05 || strange > bytes.length * 0.3
}
