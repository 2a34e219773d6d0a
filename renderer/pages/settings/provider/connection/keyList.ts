import type { ApiKeyEntry } from '@shared/data/provider'

export const normalizeApiKeys = (keys: readonly string[]): string[] => [
  ...new Set(keys.map((key) => key.trim()).filter(Boolean)),
]

/** People paste whole lists of keys. */
export const parseApiKeys = (text: string): string[] => normalizeApiKeys(text.split(/[\s,，;]+/))

export function validateApiKey(
  key: string,
  existingKeys: readonly string[],
  emptyError: string,
  duplicateError: string,
): { isValid: true } | { isValid: false; error: string } {
  const text = key.trim()
  if (!text) return { isValid: false, error: emptyError }
  const isThere = existingKeys.some((existing) => existing.trim() === text)
  return isThere ? { isValid: false, error: duplicateError } : { isValid: true }
}

export function removeApiKey(keys: readonly string[], index: number): string[] | null {
  return index in keys ? normalizeApiKeys(keys.toSpliced(index, 1)) : null
}

/**
 * The records for the enabled keys that are wanted. A key that is there keeps its record; another one takes over the
 * record in its place, with its name. Keys that are switched off stay.
 */
export function toApiKeyEntries(
  value: string,
  apiKeysData: { keys: readonly ApiKeyEntry[] } | undefined,
): ApiKeyEntry[] {
  const existing = apiKeysData?.keys ?? []
  const enabled = existing.filter(({ isEnabled }) => isEnabled)
  const used = new Set<ApiKeyEntry>()
  let cursor = 0
  const entries = parseApiKeys(value).map((key): ApiKeyEntry => {
    let record = existing.find((entry) => !used.has(entry) && entry.key.trim() === key)
    if (!record) {
      while (enabled[cursor] && used.has(enabled[cursor]!)) cursor += 1
      record = enabled[cursor]
      if (record) cursor += 1
    }
    if (!record) return { id: crypto.randomUUID(), key, isEnabled: true }
    used.add(record)
    return { ...record, key, isEnabled: true }
  })
  return [...entries, ...existing.filter((entry) => !entry.isEnabled && !used.has(entry))]
}
