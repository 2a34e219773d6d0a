import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'

import type { ApiKeyEntry } from '@shared/data/provider'
import { isAnyWord, rememberSecrets } from '@shared/utils/secretValues'

import { loggerService } from '../../core/logger'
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

/** What is mostly harmless there stays readable in logs. */
const MIXED_PLACES = new Set([
  'mcp_server.base_url',
  'mcp_server.registry_url',
  'mcp_server.args',
  'user_provider.endpoint_configs',
])

const lostPlaces = new Set<string>()

/** JSON in, JSON out. `place` ("table.column") is part of the seal: the text opens nowhere else. */
export function sealSecret(text: string, place: string): string {
  // Nothing to hide, and most rows hold nothing.
  if (EMPTY.has(text)) return text
  remember(text, place)
  const key = currentKey()
  const iv = randomBytes(IV_BYTES)
  const cipher = createCipheriv('aes-256-gcm', key.bytes, iv).setAAD(Buffer.from(place))
  const sealed = Buffer.concat([iv, cipher.update(text, 'utf8'), cipher.final(), cipher.getAuthTag()])
  return `${MARK}${key.id}:${sealed.toString('base64')}`
}

/**
 * Undefined when the key is not on this device or the text was tampered with. A reader takes that for an
 * empty value: lists still open, and the user enters the secret again. What was sealed before is kept behind
 * the new text (see unreadSecrets.ts); once its key is back, both are read as one value.
 */
export function openSecret(stored: string, place: string): string | undefined {
  if (!isSealed(stored)) return stored
  const opened = stored.split(' ').flatMap((part) => openPart(part, place) ?? [])
  for (const text of opened) remember(text, place)
  if (opened.length < 2) return opened[0]
  return JSON.stringify(opened.map((text) => JSON.parse(text) as unknown).reduce(combine))
}

function remember(text: string, place: string): void {
  let value = JSON.parse(text) as unknown
  if (place === 'user_provider.api_keys') {
    value = (value as ApiKeyEntry[]).filter(({ key }) => !isAnyWord(key))
  }
  rememberSecrets(value, MIXED_PLACES.has(place) ? 'value' : undefined)
}

export const isSealed = (stored: string) => stored.startsWith(MARK)

/** What `openSecret` can't read for want of a key; empty when it reads everything. */
export const unreadableParts = (stored: unknown): string =>
  typeof stored === 'string' && isSealed(stored)
    ? stored
        .split(' ')
        .filter((part) => !findKey(parse(part).id))
        .join(' ')
    : ''

function openPart(part: string, place: string): string | undefined {
  const { id, sealed } = parse(part)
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

function parse(part: string): { id: string; sealed: Buffer } {
  const [id = '', body = ''] = part.slice(MARK.length).split(':')
  return { id, sealed: Buffer.from(body, 'base64') }
}

function combine(newer: unknown, older: unknown): unknown {
  if (Array.isArray(newer) && Array.isArray(older)) return [...newer, ...older]
  const areRecords = [newer, older].every((value) => value !== null && typeof value === 'object')
  return areRecords ? { ...(older as object), ...(newer as object) } : newer
}
