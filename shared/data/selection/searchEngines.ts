/** Search engines for selected text, which is appended to the address. */
export const SEARCH_ENGINES = {
  google: { name: 'Google', address: 'https://www.google.com/search?q=' },
  bing: { name: 'Bing', address: 'https://www.bing.com/search?q=' },
  duckduckgo: { name: 'DuckDuckGo', address: 'https://duckduckgo.com/?q=' },
  baidu: { name: 'Baidu', address: 'https://www.baidu.com/s?wd=' },
} as const
type SearchEngineId = keyof typeof SEARCH_ENGINES

const DEFAULT_SEARCH_ENGINE: SearchEngineId = 'google'

/** The engine of a search action; the default for one that no longer exists. */
export const searchEngineOf = (id?: string): SearchEngineId =>
  id && Object.hasOwn(SEARCH_ENGINES, id) ? (id as SearchEngineId) : DEFAULT_SEARCH_ENGINE
