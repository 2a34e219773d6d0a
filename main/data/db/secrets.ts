import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'

const MARK = 'sealed:1:'
const key = randomBytes(32)

export function sealSecret(text: string, place: string): string {
  const iv = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', key, iv).setAAD(Buffer.from(place))
  const body = Buffer.concat([iv, cipher.update(text, 'utf8'), cipher.final(), cipher.getAuthTag()])
  return MARK + body.toString('base64')
}

export function openSecret(stored: string, place: string): string | undefined {
  if (!stored.startsWith(MARK)) return stored
  const body = Buffer.from(stored.slice(MARK.length), 'base64')
  const decipher = createDecipheriv('aes-256-gcm', key, body.subarray(0, 12))
  decipher.setAAD(Buffer.from(place)).setAuthTag(body.subarray(-16))
  return decipher.update(body.subarray(12, -16)).toString('utf8') + decipher.final('utf8')
}
