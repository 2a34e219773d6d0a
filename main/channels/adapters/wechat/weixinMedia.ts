import { createCipheriv, createDecipheriv } from 'node:crypto'

import type { MediaSource } from '../../content/downloads'
import { hostOf } from '../../platformHosts'
import type { WeixinItem, WeixinMedia } from './weixinRecords'

/** As WeChat's storage wants it. */
const CIPHER = 'aes-128-ecb'

export const cdnUrl = (what: 'download' | 'upload', parameter: string): string =>
  `${hostOf('WECHAT_CDN_URL')}/c2c/${what}?encrypted_query_param=${encodeURIComponent(parameter)}`

/** Some records name the whole address. It counts on WeChat's own storage alone. */
export function storageUrl(address: string): string {
  const { pathname, search } = new URL(address)
  return hostOf('WECHAT_CDN_URL') + pathname + search
}

export function encryptMedia(bytes: Buffer, key: Buffer): Buffer<ArrayBuffer> {
  const cipher = createCipheriv(CIPHER, key, null)
  return Buffer.concat([cipher.update(bytes), cipher.final()])
}

function decryptMedia(bytes: Buffer, key: Buffer): Buffer {
  const decipher = createDecipheriv(CIPHER, key, null)
  return Buffer.concat([decipher.update(bytes), decipher.final()])
}

/** The 16 bytes themselves, or written as 32 hexadecimal digits. */
export function parseAesKey(base64 = ''): Buffer {
  const bytes = Buffer.from(base64, 'base64')
  if (bytes.length === 16) return bytes
  const digits = bytes.toString('latin1')
  if (/^[\da-f]{32}$/i.test(digits)) return Buffer.from(digits, 'hex')
  throw new Error(`Unexpected aes_key length after base64 decode: ${bytes.length}`)
}

/** Where the pictures and files of a message lie, and how they are read. */
export const findMedia = (items: readonly WeixinItem[]): MediaSource[] =>
  items.flatMap(({ image_item, file_item }) => [
    ...describe(image_item?.media, { digits: image_item?.aeskey }),
    ...describe(file_item?.media, { filename: file_item?.file_name ?? 'file' }),
  ])

/** The key of a picture may stand beside it, in hexadecimal digits. */
function describe(
  media: WeixinMedia | undefined,
  { filename, digits }: { filename?: string; digits?: string },
): MediaSource[] {
  if (!media) return []
  const { encrypt_query_param: parameter, full_url = '', aes_key } = media
  return [
    {
      url: parameter ? cdnUrl('download', parameter) : full_url && storageUrl(full_url),
      host: hostOf('WECHAT_CDN_URL'),
      filename,
      decrypt: (bytes) => decryptMedia(bytes, digits ? Buffer.from(digits, 'hex') : parseAesKey(aes_key)),
    },
  ]
}
