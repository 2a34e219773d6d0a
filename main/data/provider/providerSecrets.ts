import { DataApiErrorFactory } from '@shared/data/api/errors'
import {
  type ApiKeyEntry,
  type ApiKeyInput,
  type AuthConfig,
  type CredentialReceipt,
  keepStoredSecret,
  maskApiKey,
} from '@shared/data/provider'

import { application } from '../../core/application'

export function takeKeyInTurn(providerId: string, enabled: readonly ApiKeyEntry[]): ApiKeyEntry {
  const cache = application.get('CacheService')
  const place = `provider.last_api_key.${providerId}`
  const last = cache.get<string>(place)
  // A key that was disabled or deleted since is not found, so the first follows.
  const next = enabled[(enabled.findIndex(({ id }) => id === last) + 1) % enabled.length]!
  cache.set(place, next.id)
  return next
}

export function receiptOf(
  attribution: 'explicit' | 'matched',
  entry: ApiKeyEntry | undefined,
): CredentialReceipt {
  if (!entry) return { attribution: 'unknown' }
  const { id, label, key } = entry
  return { attribution, id, ...(label && { label }), masked: maskApiKey(key) }
}

export const duplicateKey = (message: string) => DataApiErrorFactory.conflict(message, 'API key')

export function requireKeyText(key: string | undefined): string {
  if (key) return key
  throw DataApiErrorFactory.validation({ key: ['API key cannot be empty'] })
}

export function normalizeApiKeyEntries(
  entries: readonly ApiKeyInput[],
  stored: readonly ApiKeyEntry[],
): ApiKeyEntry[] {
  const keys = new Set<string>()
  const ids = new Set<string>()
  return entries.map(({ id, key: given, label, isEnabled }) => {
    const key = requireKeyText(keepStoredSecret(given?.trim(), stored.find((entry) => entry.id === id)?.key))
    if (keys.has(key)) throw duplicateKey('API key already exists')
    if (ids.has(id)) throw duplicateKey('API key id already exists')
    keys.add(key)
    ids.add(id)
    return { id, key, ...(label && { label }), isEnabled }
  })
}

/** A page that changes only the region of a cloud, say, leaves out its credentials; tokens it never sees at all. */
export function restoreSecrets(given: AuthConfig, stored: AuthConfig | null): AuthConfig {
  if (given.type !== stored?.type) return given
  if (given.type === 'oauth' && stored.type === 'oauth' && given.clientId !== stored.clientId) return given
  const fields = new Map<string, unknown>(Object.entries(given))
  const kept = Object.entries(stored).filter(
    ([field]) => SECRET_FIELDS.includes(field) && fields.get(field) === undefined,
  )
  return { ...given, ...Object.fromEntries(kept) }
}
const SECRET_FIELDS = ['accessToken', 'refreshToken', 'accessKeyId', 'secretAccessKey', 'credentials']

export const restoreHeaders = (given: Record<string, string>, stored: Record<string, string> | undefined) =>
  Object.fromEntries(
    Object.entries(given).map(([name, value]) => [name, keepStoredSecret(value, stored?.[name]) ?? value]),
  )
