import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'

import { loggerService } from '../../services/core/logger'
import { currentKey, findKey } from './secretKeys'

/**
 * Seals keys, tokens and passwords before they reach the database (AES-256-GCM). The sealed column types
 * of columns.ts call this, so hardly anybody else needs to.
 */

const logger = loggerService.withContext('Secrets')

const MARK = 'sealed:'
const IV_BYTES = 12
const TAG_BYTES = 16
const EMPTY = new Set(['', '""', '[]', '{}', 'null'])

const lostPlaces = new Set<string>()

/** `place` ("table.column") is part of the seal: the text opens nowhere else. */
export function sealSecret(text: string, place: string): string {
  // Nothing to hide, and most rows hold nothing.
  if (EMPTY.has(text)) return text
  const key = currentKey()
  const iv = randomBytes(IV_BYTES)
  const cipher = createCipheriv('aes-256-gcm', key.bytes, iv).setAAD(Buffer.from(place))
  const sealed = Buffer.concat([iv, cipher.update(text, 'utf8'), cipher.final(), cipher.getAuthTag()])
  return `${MARK}${key.id}:${sealed.toString('base64')}`
}

/**
 * Undefined when the key is not on this device or the text was tampered with. A reader takes that for an
 * empty value: lists still open, and the user enters the secret again.
 */
export function openSecret(stored: string, place: string): string | undefined {
  if (!isSealed(stored)) return stored
  const [id = '', body = ''] = stored.slice(MARK.length).split(':')
  const sealed = Buffer.from(body, 'base64')
  try {
    const key = findKey(id)
    if (!key) throw new Error('Its key is not on this device')
    const decipher = createDecipheriv('aes-256-gcm', key, sealed.subarray(0, IV_BYTES))
    decipher.setAAD(Buffer.from(place)).setAuthTag(sealed.subarray(-TAG_BYTES))
    return decipher.update(sealed.subarray(IV_BYTES, -TAG_BYTES), undefined, 'utf8') + decipher.final('utf8')
  } catch (error) {
    if (!lostPlaces.has(place)) logger.warn(`Secrets of ${place} can't be opened and read as empty`, error)
    lostPlaces.add(place)
    return undefined
  }
}

export const isSealed = (stored: string) => stored.startsWith(MARK)
