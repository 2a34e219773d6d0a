import { normalizeShortcutBinding } from '@shared/command'
import { DefaultPreferences, type StoredPreferenceKey } from '@shared/data/preference'
import { isRecord } from '@shared/utils/isRecord'

import { readList, readText } from '../legacyValues'
import type { Settings } from './PreferencesMigrator'

type ShortcutKey = Extract<StoredPreferenceKey, `shortcut.${string}`>

/** The previous generation called its commands by the same words, in another order: "new_topic". */
const wordsOf = (name: string): string =>
  name
    .toLowerCase()
    .split(/[^a-z]+/)
    .map((word) => SYNONYMS[word] ?? word)
    .filter(Boolean)
    .toSorted((a, b) => a.localeCompare(b))
    .join(' ')

const SYNONYMS: Partial<Record<string, string>> = { shortcut: '', new: 'create', show: 'toggle' }

const keyByWords = new Map(
  Object.keys(DefaultPreferences.default)
    .filter((key): key is ShortcutKey => key.startsWith('shortcut.'))
    .map((key) => [wordsOf(key), key]),
)

/** `unknown`: those whose command can't be recognised. */
export function transformShortcuts(shortcuts: unknown): { settings: Settings; unknown: string[] } {
  const settings: Settings = {}
  const unknown: string[] = []
  for (const entry of readList(shortcuts).filter(isRecord)) {
    const name = readText(entry.key)
    const key = name && keyByWords.get(wordsOf(name))
    if (!key) unknown.push(name ?? '')
    else if (entry.shortcut === undefined || Array.isArray(entry.shortcut)) {
      const tokens = readList(entry.shortcut).filter((token) => typeof token === 'string')
      settings[key] = { binding: normalizeShortcutBinding(tokens), enabled: entry.enabled !== false }
    }
  }
  return { settings, unknown }
}
