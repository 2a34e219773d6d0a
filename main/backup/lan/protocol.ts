import { randomInt, scrypt } from 'node:crypto'
import type { SecureVersion } from 'node:tls'

/**
 * What both sides of a transfer over the local network agree on. The sender connects; lines of JSON go both ways, and
 * between those of the sender stand frames with pieces of the file. receiveBackups.ts is the other side.
 */

export const DISCOVERY_SERVICE_TYPE = 'zentri-studio'
export const DISCOVERY_SERVICE_PROTOCOL = 'tcp'

export const LAN_TRANSFER_CHUNK_SIZE = 512 * 1024
export const LAN_TRANSFER_MAX_FILE_SIZE = 500 * 1024 * 1024

export interface ControlMessage {
  type: string
  [member: string]: unknown
}

export interface FileStart extends ControlMessage {
  type: 'file_start'
  transferId: string
  fileName: string
  fileSize: number
  mimeType: 'application/zip'
  /** SHA-256 in hexadecimal digits. */
  checksum: string
  totalChunks: number
  chunkSize: number
}

// ---- who talks to whom --------------------------------------------------------------------------------------------

/** Without letters and digits that look alike. */
const ALPHABET = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'

/** Long enough that nobody who listens can try them all. */
export function createPairingCode(): string {
  const letters = Array.from({ length: 10 }, () => ALPHABET[randomInt(ALPHABET.length)])
  return `${letters.slice(0, 5).join('')}-${letters.slice(5).join('')}`
}

/** The code itself never travels: both sides prove to each other that they have the key made of it. */
export function derivePairingKey(code: string): Promise<Buffer> {
  const letters = code.toUpperCase().replace(/[^A-Z\d]/g, '')
  return new Promise((resolve, reject) => {
    scrypt(letters, 'zentri-studio-lan-transfer', 32, { N: 2 ** 14 }, (error, key) =>
      error ? reject(error) : resolve(key),
    )
  })
}

export const PAIRING_IDENTITY = 'zentri-studio'
/** Those in which a shared key takes the place of certificates, and a recorded talk stays closed for ever. */
export const TLS_OPTIONS: { ciphers: string; minVersion: SecureVersion; maxVersion: SecureVersion } = {
  ciphers: 'ECDHE-PSK-CHACHA20-POLY1305',
  minVersion: 'TLSv1.2',
  maxVersion: 'TLSv1.2',
}

// ---- frames -------------------------------------------------------------------------------------------------------

const MAGIC = Buffer.from('ZS')
const FILE_CHUNK = 1
/** Up to the length of the id. */
const FIXED_BYTES = 9

/** What stands before the bytes of a piece. */
export function createFrameHeader(transferId: string, chunkIndex: number, size: number): Buffer {
  const id = Buffer.from(transferId)
  const header = Buffer.alloc(FIXED_BYTES + id.length + 4)
  MAGIC.copy(header)
  header.writeUInt32BE(header.length - 6 + size, 2)
  header.writeUInt8(FILE_CHUNK, 6)
  header.writeUInt16BE(id.length, 7)
  id.copy(header, FIXED_BYTES)
  header.writeUInt32BE(chunkIndex, FIXED_BYTES + id.length)
  return header
}

export interface FileChunk {
  transferId: string
  chunkIndex: number
  data: Buffer
}

/** The first message in the bytes, and how many of them it takes; undefined while its end is missing. */
export function readMessage(bytes: Buffer): { size: number; line?: string; chunk?: FileChunk } | undefined {
  if (bytes[0] !== MAGIC[0]) {
    const end = bytes.indexOf(0x0a)
    return end === -1 ? undefined : { size: end + 1, line: bytes.toString('utf8', 0, end).trim() }
  }
  if (bytes.length < FIXED_BYTES) return undefined
  const size = 6 + bytes.readUInt32BE(2)
  if (bytes[1] !== MAGIC[1] || size > 2 * LAN_TRANSFER_CHUNK_SIZE) throw new Error('This is no frame')
  if (bytes.length < size) return undefined
  const start = FIXED_BYTES + bytes.readUInt16BE(7)
  return {
    size,
    chunk: {
      transferId: bytes.toString('utf8', FIXED_BYTES, start),
      chunkIndex: bytes.readUInt32BE(start),
      data: bytes.subarray(start + 4, size),
    },
  }
}
