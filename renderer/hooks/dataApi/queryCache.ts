import type { HttpMethod } from '@shared/data/api/define'
import { useEffect } from 'react'
import { mutate, SWRConfig, type SWRConfiguration, unstable_serialize } from 'swr'

import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { IS_DEV, loggerService } from '@renderer/services/LoggerService'
import { shareStructure } from '@renderer/services/shareStructure'

const logger = loggerService.withContext('useDataApi')

/**
 * Key in the window's cache of data API responses. All hooks that request the same path and query share one entry. A
 * third element marks a list that grows page by page.
 */
export type QueryKey = readonly [path: string, query?: Query, kind?: typeof PAGES]
type Query = Readonly<Record<string, unknown>>

const PAGES = 'pages'

const { cache } = SWRConfig.defaultValue

export const fetchDefaults = {
  revalidateOnFocus: false,
  revalidateOnReconnect: false,
  dedupingInterval: 5000,
  shouldRetryOnError: false,
  keepPreviousData: true,
  // Comparing objects is enough, since `shareStructure` keeps unchanged data the same object.
  compare: Object.is,
} satisfies SWRConfiguration

/** Cache key of a request. Fields without a value are left out. */
export function queryKey(path: string, query: object = {}): QueryKey {
  const fields = Object.entries(query).filter(([, value]) => value !== undefined)
  return fields.length ? [path, Object.fromEntries(fields)] : [path]
}

/** Cache key of a list that grows page by page. One entry holds all pages, so that they are invalidated together. */
export function pagedKey(path: string, query: object): QueryKey {
  const [resolved, fields] = queryKey(path, query)
  return [resolved, fields, PAGES]
}

/** Reads cached data. `entryId` is the key as `unstable_serialize` writes it. */
export const readEntry = (entryId: string): unknown => cache.get(entryId)?.data

/** Writes cached data without fetching it again. */
export const writeEntry = (key: QueryKey, value: unknown): Promise<unknown> =>
  mutate(key, value, { revalidate: false })

export async function fetchEntry(key: QueryKey): Promise<unknown> {
  const [path, query] = key
  const entryId = unstable_serialize(key)
  noteFetch(entryId)
  return shareStructure(readEntry(entryId), await createApiFetcher('GET')(path, { query }))
}

/** Returns the function that sends requests with an HTTP method to the data API. */
export function createApiFetcher(method: HttpMethod) {
  return (path: string, { query, body }: { query?: unknown; body?: unknown } = {}): Promise<unknown> => {
    switch (method) {
      case 'GET':
      case 'DELETE':
        return dataApiService.request(method, path, { query })
      case 'PUT':
        return dataApiService.request(method, path, { query, body: body || {} })
      case 'POST':
      case 'PATCH':
        return dataApiService.request(method, path, { query, body })
      default:
        throw new Error(`Unsupported method: ${method as string}`)
    }
  }
}

// ---- entries that went out of date ----------------------------------------------------------------------

/**
 * Invalidates cached data by path: "/topics" is that path alone, "/topics/*" every path below it; a list and its items
 * need both. Matching entries on screen are fetched again at once, the others when they are shown again.
 */
export async function invalidate(patterns: true | readonly string[]): Promise<void> {
  if (patterns !== true) {
    if (!patterns.length) return
    if (IS_DEV) patterns.forEach(checkPattern)
  }
  await invalidateEntries((path) => patterns === true || matches(path, patterns))
}

export async function invalidateEntries(
  isOutdated: (path: string, lastFetch: number) => boolean,
): Promise<void> {
  await mutate((key) => {
    if (!isQueryKey(key)) return false
    const entryId = unstable_serialize(key)
    if (!isOutdated(key[0], lastFetches.get(entryId) ?? 0)) return false
    if (key[2] === PAGES) markStale(entryId)
    return true
  })
}

/** Time of the last fetch of each entry, in the time of `performance.now()`. */
const lastFetches = new Map<string, number>()
export const noteFetch = (entryId: string): void => void lastFetches.set(entryId, performance.now())

/** Number of times that each list was invalidated. After a change all its pages are fetched again. */
const staleMarks = new Map<string, number>()
export const staleMarkOf = (entryId: string): number => staleMarks.get(entryId) ?? 0
export const markStale = (entryId: string): void => void staleMarks.set(entryId, staleMarkOf(entryId) + 1)

const isQueryKey = (key: unknown): key is QueryKey => Array.isArray(key) && typeof key[0] === 'string'

const matches = (path: string, patterns: readonly string[]): boolean =>
  patterns.some((pattern) =>
    pattern.endsWith('/*') ? path.startsWith(pattern.slice(0, -1)) : path === pattern,
  )

/** Throws for a wrong pattern, which would leave a list out of date, or fetch half the cache again. */
function checkPattern(pattern: string): void {
  const mistake =
    pattern === '*' || pattern === '/*'
      ? 'bare wildcard would invalidate unrelated caches'
      : pattern.endsWith('*') && !pattern.endsWith('/*')
        ? 'wildcard must be a full path segment (use "/foo/*" not "/foo*")'
        : undefined
  if (!mistake) return
  const message = `Invalid refresh pattern "${pattern}": ${mistake}`
  logger.error(message)
  throw new Error(message)
}

// ---- entries that nobody looks at ------------------------------------------------------------------------

const viewers = new Map<string, number>()
/**
 * Cache entries that no component shows, in the order of eviction. There is room for those of all hidden tabs. Without
 * a limit, entries for each typed character of each search would stay for weeks. A list that grows page by page, such
 * as an agent session, may take megabytes, so its limit is lower.
 */
const unseenLists = { ids: new Set<string>(), most: 30 }
const unseenOthers = { ids: new Set<string>(), most: 500 }
const unseenLike = (entryId: string) => (entryId.endsWith(`"${PAGES}",`) ? unseenLists : unseenOthers)

/** Keeps a cache entry while the component is shown, and afterwards until many others are unused, too. */
export function useKeptEntry(entryId: string): void {
  useEffect(() => (entryId ? keepEntry(entryId) : undefined), [entryId])
}

export function keepEntry(entryId: string): () => void {
  viewers.set(entryId, (viewers.get(entryId) ?? 0) + 1)
  const { ids, most } = unseenLike(entryId)
  ids.delete(entryId)
  return () => {
    const others = viewers.get(entryId)! - 1
    if (others > 0) return void viewers.set(entryId, others)
    viewers.delete(entryId)
    ids.add(entryId)
    const [oldest] = ids
    if (ids.size <= most || oldest === undefined) return
    ids.delete(oldest)
    for (const known of [cache, lastFetches, staleMarks]) known.delete(oldest)
  }
}
