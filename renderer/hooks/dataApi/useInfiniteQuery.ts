import { useMemo } from 'react'
import useSWR, { type KeyedMutator, type SWRConfiguration, unstable_serialize } from 'swr'

import {
  type AnswerOf,
  type CallPath,
  type OptionalArgument,
  resolveTemplate,
} from '@renderer/services/dataApi/paths'

import { createListActions, type CursorPage, fetchPages } from './pagedList'
import { fetchDefaults, pagedKey, type QueryKey, useKeptEntry } from './queryCache'
import {
  type PlainOptions,
  type QueryState,
  type QuerySwitches,
  type ReadOptions,
  withStateOf,
} from './useQuery'

interface InfiniteFetchOptions<Page> extends Omit<SWRConfiguration, 'refreshInterval'> {
  refreshInterval?: number | ((pages: Page[] | undefined) => number)
  /** Fetches all loaded pages again each time, for lists whose items are still changing. */
  revalidateAll?: boolean
  /** Default true: a fetch reads the first page again, and the following ones when it has changed. */
  revalidateFirstPage?: boolean
}

interface InfiniteResult<Page> extends QueryState {
  /** Empty until the first page has come. */
  readonly pages: Page[]
  readonly hasNext: boolean
  loadNext: () => Promise<void>
  /** Reads all loaded pages again. */
  refresh: () => Promise<Page[] | undefined>
  /** Goes back to the first page. */
  reset: () => Promise<Page[] | undefined>
  /** Without data, the same as `refresh`. */
  mutate: KeyedMutator<Page[]>
}

const DEFAULT_LIMIT = 10
const NO_PAGES: never[] = []

/**
 * An infinite list, which grows page by page (cursor pagination):
 *
 *     const { pages, hasNext, loadNext } = useInfiniteQuery('/topics', { limit: 50 })
 *     const topics = useInfiniteFlatItems(pages)
 */
export function useInfiniteQuery<Path extends CallPath<'GET'>>(
  path: Path,
  ...[options]: OptionalArgument<
    ReadOptions<Path> & QuerySwitches<InfiniteFetchOptions<AnswerOf<Path, 'GET'>>> & { limit?: number }
  >
): InfiniteResult<AnswerOf<Path, 'GET'>> {
  const result: unknown = usePages(path, options as PlainOptions<InfiniteFetchOptions<CursorPage>>)
  return result as InfiniteResult<AnswerOf<Path, 'GET'>>
}

function usePages(
  path: string,
  {
    params,
    query,
    limit = DEFAULT_LIMIT,
    enabled = true,
    fetchOptions: { revalidateAll = false, revalidateFirstPage = true, ...fetchOptions } = {},
  }: PlainOptions<InfiniteFetchOptions<CursorPage>> = {},
): InfiniteResult<CursorPage> {
  const key = enabled ? pagedKey(resolveTemplate(path, params), { ...query, limit }) : null
  const list = useSWR<CursorPage[], Error>(
    key,
    (wanted: QueryKey) => fetchPages(wanted, { revalidateAll, revalidateFirstPage }),
    { ...fetchDefaults, ...fetchOptions },
  )
  const { mutate } = list
  const entryId = unstable_serialize(key)
  useKeptEntry(entryId)
  const actions = useMemo(() => {
    const own = createListActions(entryId, () => mutate())
    const mutatePages = ((pages, change) =>
      pages === undefined ? own.refresh() : mutate(pages, change)) as typeof mutate
    return { ...own, mutate: mutatePages }
  }, [entryId, mutate])

  const read = {
    pages: () => list.data ?? NO_PAGES,
    hasNext: () => Boolean(list.data?.at(-1)?.nextCursor),
  }
  return withStateOf(list, { ...actions }, read)
}

interface FlatItemsOptions {
  /** For lists whose first page is the newest, and whose end is shown first. */
  reversePages?: boolean
  reverseItems?: boolean
}

export function useInfiniteFlatItems<Item>(
  pages: readonly { items: Item[] }[],
  { reversePages = false, reverseItems = false }: FlatItemsOptions = {},
): Item[] {
  return useMemo(() => {
    const ordered = reversePages ? pages.toReversed() : pages
    return ordered.flatMap(({ items }) => (reverseItems ? items.toReversed() : items))
  }, [pages, reversePages, reverseItems])
}
