import {
  WEB_SEARCH_PROVIDER_IDS,
  type WebSearchProviderId,
  type WebSearchProviderOverride,
} from '@shared/data/preference'
import { normalizeWebSearchCutoffLimit, PRESETS_WEB_SEARCH_PROVIDERS } from '@shared/data/webSearch'
import { isRecord } from '@shared/utils/isRecord'

import { readList, readText } from '../legacyValues'
import type { Settings } from './PreferencesMigrator'

export function normalizeWebSearchDefaultProvider(provider: unknown): Settings {
  const id = WEB_SEARCH_PROVIDER_IDS.find((known) => known === readText(provider)?.trim())
  return id ? { 'chat.web_search.default_search_keywords_provider': id } : {}
}

export function flattenCompressionConfig(config: unknown): Settings {
  if (!isRecord(config)) return {}
  const { method, cutoffLimit } = config
  return {
    // The other one needed a knowledge base for each search.
    'chat.web_search.compression.method': method === 'cutoff' ? 'cutoff' : 'none',
    'chat.web_search.compression.cutoff_limit': normalizeWebSearchCutoffLimit(
      typeof cutoffLimit === 'number' ? cutoffLimit : undefined,
    ),
  }
}

/** Only what people have entered themselves. */
export function migrateWebSearchProviders(providers: unknown): Settings {
  const overrides: Partial<Record<WebSearchProviderId, WebSearchProviderOverride>> = {}
  for (const provider of readList(providers).filter(isRecord)) {
    const preset = PRESETS_WEB_SEARCH_PROVIDERS.find(({ id }) => id === provider.id)
    if (!preset) continue
    const apiKeys = splitKeys(provider.apiKey)
    const host = trimmed(provider.apiHost) || trimmed(provider.url)
    const search = preset.capabilities.find(({ feature }) => feature === 'searchKeywords')
    const engines = readList(provider.engines).map(trimmed).filter(Boolean)
    const basicAuthUsername = trimmed(provider.basicAuthUsername)
    const basicAuthPassword = basicAuthUsername && trimmed(provider.basicAuthPassword)
    const override: WebSearchProviderOverride = {
      ...(apiKeys.length > 0 && { apiKeys }),
      ...(host &&
        search &&
        host !== search.apiHost && { capabilities: { searchKeywords: { apiHost: host } } }),
      ...(engines.length > 0 && { engines }),
      ...(basicAuthUsername && { basicAuthUsername }),
      ...(basicAuthPassword && { basicAuthPassword }),
    }
    if (Object.keys(override).length > 0) overrides[preset.id] = override
  }
  return Object.keys(overrides).length > 0 ? { 'chat.web_search.provider_overrides': overrides } : {}
}

/** Several keys stood in one field, with commas between them. */
export const splitKeys = (keys: unknown): string[] => [
  ...new Set(
    trimmed(keys)
      .split(',')
      .map((key) => key.trim())
      .filter(Boolean),
  ),
]

export const trimmed = (value: unknown): string => readText(value)?.trim() ?? ''
