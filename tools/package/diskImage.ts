import { closeSync, openSync, readSync, writeSync } from 'node:fs'
import { crc32, deflateSync } from 'node:zlib'

const SECTOR = 512
const SECTORS_A_BLOCK = 2048
const COMPRESSED = 0x80000005
const END = 0xffffffff
const CRC32 = 2

/** Packs a raw disk as a compressed image of macOS: compressed blocks, a table of them, and a last sector that names both. */
export function packDiskImage(raw: string, out: string): void {
  const [source, target] = [openSync(raw, 'r'), openSync(out, 'w')]
  const entries: Buffer[] = []
  let [sector, offset, contentSum, dataSum] = [0, 0, 0, 0]
  const block = Buffer.alloc(SECTORS_A_BLOCK * SECTOR)
  for (let length = 0; (length = readSync(source, block)) > 0;) {
    const content = block.subarray(0, Math.ceil(length / SECTOR) * SECTOR).fill(0, length)
    const packed = deflateSync(content, { level: 9 })
    const sectors = content.length / SECTOR
    entries.push(describeBlock(COMPRESSED, sector, sectors, offset, packed.length))
    writeSync(target, packed)
    contentSum = crc32(content, contentSum)
    dataSum = crc32(packed, dataSum)
    sector += sectors
    offset += packed.length
  }
  entries.push(describeBlock(END, sector, 0, offset, 0))
  const table = Buffer.from(describeTable(entries, sector, contentSum))
  writeSync(target, table)
  writeSync(
    target,
    describeImage({ sector, dataLength: offset, tableLength: table.length, contentSum, dataSum }),
  )
  closeSync(source)
  closeSync(target)
}

function describeBlock(
  kind: number,
  sector: number,
  sectors: number,
  offset: number,
  length: number,
): Buffer {
  const entry = Buffer.alloc(40)
  entry.writeUInt32BE(kind, 0)
  for (const [at, value] of [sector, sectors, offset, length].entries())
    entry.writeBigUInt64BE(BigInt(value), 8 + 8 * at)
  return entry
}

function describeTable(entries: Buffer[], sectors: number, sum: number): string {
  const header = Buffer.alloc(204)
  header.write('mish')
  header.writeUInt32BE(1, 4)
  header.writeBigUInt64BE(BigInt(sectors), 16)
  header.writeUInt32BE(SECTORS_A_BLOCK + 8, 32) // What a reader needs to unpack one.
  writeSum(header, 64, sum)
  header.writeUInt32BE(entries.length, 200)
  const data = Buffer.concat([header, ...entries]).toString('base64')
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0"><dict><key>resource-fork</key><dict><key>blkx</key><array><dict>
  <key>Attributes</key><string>0x0050</string>
  <key>CFName</key><string>whole disk (Apple_HFS : 0)</string>
  <key>Data</key><data>${data}</data>
  <key>ID</key><string>0</string>
  <key>Name</key><string>whole disk (Apple_HFS : 0)</string>
</dict></array></dict></dict></plist>
`
}

interface Image {
  sector: number
  dataLength: number
  tableLength: number
  contentSum: number
  dataSum: number
}

function describeImage({ sector, dataLength, tableLength, contentSum, dataSum }: Image): Buffer {
  const last = Buffer.alloc(SECTOR)
  last.write('koly')
  last.writeUInt32BE(4, 4)
  last.writeUInt32BE(SECTOR, 8)
  last.writeUInt32BE(1, 12)
  last.writeBigUInt64BE(BigInt(dataLength), 32)
  last.writeUInt32BE(1, 56)
  last.writeUInt32BE(1, 60)
  writeSum(last, 80, dataSum)
  last.writeBigUInt64BE(BigInt(dataLength), 216)
  last.writeBigUInt64BE(BigInt(tableLength), 224)
  // That of all parts is a sum of their sums.
  const sums = Buffer.alloc(4)
  sums.writeUInt32BE(contentSum)
  writeSum(last, 352, crc32(sums))
  last.writeUInt32BE(1, 488)
  last.writeBigUInt64BE(BigInt(sector), 492)
  return last
}

function writeSum(buffer: Buffer, at: number, sum: number): void {
  buffer.writeUInt32BE(CRC32, at)
  buffer.writeUInt32BE(32, at + 4)
  buffer.writeUInt32BE(sum, at + 8)
}
