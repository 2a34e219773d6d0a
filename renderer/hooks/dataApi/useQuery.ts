import { useCallback, useState } from 'react'
import useSWR, { type KeyedMutator, type SWRConfiguration, type SWRResponse, unstable_serialize } from 'swr'

import {
  type AnswerOf,
  type CallPath,
  type OptionalArgument,
  type ParamsEntry,
  type QueryEntry,
  resolveTemplate,
} from '@renderer/services/dataApi/paths'

import {
  fetchDefaults,
  fetchEntry,
  keepEntry,
  queryKey,
  type QueryKey,
  useKeptEntry,
  writeEntry,
} from './queryCache'

export type ReadOptions<Path> = ParamsEntry<Path> & QueryEntry<Path, 'GET'>

export interface QuerySwitches<Options = SWRConfiguration> {
  /** false sends no request; the params may be incomplete then. */
  enabled?: boolean
  /** Overrides the defaults: no refetch on focus or reconnection, and the old data until the new has arrived. */
  fetchOptions?: Options
}

/** State of a request. A component rerenders only for the fields that it reads. */
export interface QueryState {
  /** Whether the first data is still on its way. */
  readonly isLoading: boolean
  readonly isRefreshing: boolean
  readonly error: Error | undefined
}

interface QueryResult<Data> extends QueryState {
  readonly data: Data | undefined
  refetch: () => Promise<Data | undefined>
  /** Writes the data into the cache and, by default, fetches it again. */
  mutate: KeyedMutator<Data>
}

/** The options of a request with general types, after the exact ones have been checked. */
export interface PlainOptions<Options = SWRConfiguration> extends QuerySwitches<Options> {
  params?: Readonly<Record<string, unknown>>
  query?: object
  limit?: number
}

/**
 * Reads data from the data API, and keeps it up to date:
 *
 *     const { data: topic } = useQuery('/topics/:topicId', { params: { topicId } })
 */
export function useQuery<Path extends CallPath<'GET'>>(
  path: Path,
  ...[options]: OptionalArgument<ReadOptions<Path> & QuerySwitches>
): QueryResult<AnswerOf<Path, 'GET'>> {
  return useEntry(path, options as PlainOptions)
}

type Fetch<Data> = (key: QueryKey) => Promise<Data>

function useEntry<Data>(
  path: CallPath<'GET'>,
  { params, query, enabled = true, fetchOptions }: PlainOptions = {},
): QueryResult<Data> {
  const key = enabled ? queryKey(resolveTemplate(path, params), query) : null
  const entry = useSWR<Data, Error>(key, fetchEntry as Fetch<Data>, { ...fetchDefaults, ...fetchOptions })
  useKeptEntry(unstable_serialize(key))
  const { mutate } = entry
  const refetch = useCallback(() => mutate(), [mutate])
  return withStateOf(entry, { refetch, mutate }, { data: () => entry.data })
}

/** Adds getters for the state of a cache entry, since SWR rerenders a component for each field that was read. */
export function withStateOf<Own extends object, Read extends object>(
  entry: Pick<SWRResponse<unknown, Error>, 'isLoading' | 'isValidating' | 'error'>,
  own: Own,
  read: { [Name in keyof Read]: () => Read[Name] },
): Own & QueryState & Readonly<Read> {
  const fields = {
    isLoading: () => entry.isLoading,
    isRefreshing: () => entry.isValidating,
    error: () => entry.error,
    ...read,
  }
  const getters = Object.entries(fields).map(([name, get]) => [name, { get, enumerable: true }])
  return Object.defineProperties(own, Object.fromEntries(getters)) as Own & QueryState & Readonly<Read>
}

interface PaginatedResult<Item> extends QueryState {
  readonly items: Item[]
  readonly total: number
  /** The first page is 1. */
  page: number
  readonly hasNext: boolean
  hasPrev: boolean
  nextPage: () => void
  prevPage: () => void
  refresh: () => Promise<unknown>
  /** Goes back to the first page. */
  reset: () => void
}

interface NumberedPage<Item> {
  items: Item[]
  total: number
}
type ItemOf<Data> = Data extends { items: (infer Item)[]; total: number } ? Item : never

const DEFAULT_LIMIT = 10
const NO_ITEMS: never[] = []

/** A list with numbered pages (pagination). Another query starts at its first page again. */
export function usePaginatedQuery<Path extends CallPath<'GET'>>(
  path: Path,
  ...[options]: OptionalArgument<ReadOptions<Path> & QuerySwitches & { limit?: number }>
): PaginatedResult<ItemOf<AnswerOf<Path, 'GET'>>> {
  const { query, limit: wanted, ...rest } = (options ?? {}) as PlainOptions
  const limit = wanted || DEFAULT_LIMIT
  const list = unstable_serialize([query])
  const [position, setPosition] = useState({ list, page: 1 })
  const page = position.list === list ? position.page : 1

  const result = useEntry<NumberedPage<ItemOf<AnswerOf<Path, 'GET'>>>>(path, {
    ...rest,
    query: { ...query, page, limit },
  })
  const total = () => result.data?.total ?? 0
  const hasNext = () => page < Math.ceil(total() / limit)
  const goTo = (next: number) => setPosition({ list, page: next })
  return {
    get items() {
      return result.data?.items ?? NO_ITEMS
    },
    get total() {
      return total()
    },
    get hasNext() {
      return hasNext()
    },
    get isLoading() {
      return result.isLoading
    },
    get isRefreshing() {
      return result.isRefreshing
    },
    get error() {
      return result.error
    },
    page,
    hasPrev: page > 1,
    nextPage: () => hasNext() && goTo(page + 1),
    prevPage: () => page > 1 && goTo(page - 1),
    reset: () => goTo(1),
    refresh: result.refetch,
  }
}

/** Fetches data into the cache, so that a view which opens later shows it at once. */
export async function prefetch<Path extends CallPath<'GET'>>(
  path: Path,
  ...[options]: OptionalArgument<ReadOptions<Path>>
): Promise<AnswerOf<Path, 'GET'>> {
  const { params, query } = (options ?? {}) as PlainOptions
  const key = queryKey(resolveTemplate(path, params), query)
  const data = await fetchEntry(key)
  await writeEntry(key, data)
  keepEntry(unstable_serialize(key))()
  return data as AnswerOf<Path, 'GET'>
}
