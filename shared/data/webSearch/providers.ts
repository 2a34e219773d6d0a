import type {
  StoredPreferenceKey,
  WEB_SEARCH_PROVIDER_TYPES,
  WebSearchCapability,
  WebSearchProviderId,
  WebSearchProviderOverride,
} from '../preference'

interface WebSearchCapabilityRecord {
  feature: WebSearchCapability
  /** Address of the service; present only where the user may choose another. */
  apiHost?: string
  requiresApiKey: boolean
  requiresApiHost: boolean
}

interface WebSearchPreset {
  id: WebSearchProviderId
  name: string
  type: (typeof WEB_SEARCH_PROVIDER_TYPES)[number]
  capabilities: WebSearchCapabilityRecord[]
}

/** A preset with the user's settings applied. */
export interface WebSearchProvider extends WebSearchPreset {
  apiKeys: string[]
  engines: string[]
  basicAuthUsername: string
  basicAuthPassword: string
}

type WebSearchOverrides = Partial<Record<WebSearchProviderId, WebSearchProviderOverride>>

const search = (apiHost: string, requiresApiKey: boolean): WebSearchCapabilityRecord => ({
  feature: 'searchKeywords',
  apiHost,
  requiresApiKey,
  requiresApiHost: true,
})

/**
 * Every service that can search the web or read pages, in the order in which they are offered: first one without an API
 * key.
 */
export const PRESETS_WEB_SEARCH_PROVIDERS: readonly WebSearchPreset[] = [
  { id: 'exa-mcp', name: 'Exa MCP', type: 'mcp', capabilities: [search('https://mcp.exa.ai/mcp', false)] },
  { id: 'tavily', name: 'Tavily', type: 'api', capabilities: [search('https://api.tavily.com', true)] },
  { id: 'exa', name: 'Exa', type: 'api', capabilities: [search('https://api.exa.ai', true)] },
  {
    id: 'zhipu',
    name: 'Zhipu',
    type: 'api',
    capabilities: [search('https://open.bigmodel.cn/api/paas/v4/web_search', true)],
  },
  { id: 'bocha', name: 'Bocha', type: 'api', capabilities: [search('https://api.bochaai.com', true)] },
  { id: 'querit', name: 'Querit', type: 'api', capabilities: [search('https://api.querit.ai', true)] },
  {
    id: 'firecrawl',
    name: 'Firecrawl',
    type: 'api',
    capabilities: [search('https://api.firecrawl.dev', false)],
  },
  {
    id: 'jina',
    name: 'Jina',
    type: 'api',
    capabilities: [
      search('https://s.jina.ai', true),
      { feature: 'fetchUrls', apiHost: 'https://r.jina.ai', requiresApiKey: false, requiresApiHost: true },
    ],
  },
  { id: 'searxng', name: 'SearXNG', type: 'api', capabilities: [search('', false)] },
  {
    id: 'fetch',
    name: 'Vorelith',
    type: 'api',
    capabilities: [{ feature: 'fetchUrls', requiresApiKey: false, requiresApiHost: false }],
  },
]

export const DEFAULT_PROVIDER_KEY_BY_CAPABILITY = {
  searchKeywords: 'chat.web_search.default_search_keywords_provider',
  fetchUrls: 'chat.web_search.default_fetch_urls_provider',
} as const satisfies Record<WebSearchCapability, StoredPreferenceKey>

export const DEFAULT_WEB_SEARCH_CUTOFF_LIMIT = 2000

export const normalizeWebSearchCutoffLimit = (limit: number | undefined): number =>
  Number.isFinite(limit) && limit! > 0 ? Math.max(1, Math.floor(limit!)) : DEFAULT_WEB_SEARCH_CUTOFF_LIMIT

export function findWebSearchProvider(
  id: string,
  overrides: WebSearchOverrides,
): WebSearchProvider | undefined {
  const preset = PRESETS_WEB_SEARCH_PROVIDERS.find((each) => each.id === id)
  if (!preset) return undefined
  const provider = mergeWebSearchProviderPreset(preset, overrides[preset.id])
  return inheritExaMcpApiKeys(provider, overrides)
}

function mergeWebSearchProviderPreset(
  preset: WebSearchPreset,
  override: WebSearchProviderOverride = {},
): WebSearchProvider {
  return {
    ...preset,
    capabilities: preset.capabilities.map((capability) => {
      const apiHost = override.capabilities?.[capability.feature]?.apiHost
      const isOpen = capability.apiHost !== undefined && apiHost !== undefined
      return isOpen ? { ...capability, apiHost: apiHost.trim() } : capability
    }),
    apiKeys: trimAll(override.apiKeys),
    engines: trimAll(override.engines),
    basicAuthUsername: override.basicAuthUsername?.trim() ?? '',
    basicAuthPassword: override.basicAuthPassword?.trim() ?? '',
  }
}

const trimAll = (texts: readonly string[] = []) => texts.map((text) => text.trim())

/** Exa MCP uses the API keys of Exa when it has none, since both belong to the same account. */
function inheritExaMcpApiKeys(provider: WebSearchProvider, overrides: WebSearchOverrides): WebSearchProvider {
  const isWithoutKey = provider.id === 'exa-mcp' && provider.apiKeys.length === 0
  return isWithoutKey ? { ...provider, apiKeys: trimAll(overrides.exa?.apiKeys) } : provider
}

/** Whether the service is configured sufficiently for a capability. */
export function isWebSearchProviderReady(
  provider: WebSearchProvider | undefined,
  capability: WebSearchCapability,
): boolean {
  const record = provider?.capabilities.find(({ feature }) => feature === capability)
  if (!provider || !record) return false
  const hasHost = /^https?:$/.test(URL.parse(record.apiHost?.trim() ?? '')?.protocol ?? '')
  if (record.requiresApiHost && !hasHost) return false
  return !record.requiresApiKey || provider.apiKeys.some((key) => key.trim() !== '')
}
