import { mainProcess } from '@renderer/services/testing'

import type { Topic } from '@shared/data/topic'
import { Activity, memo, type ReactNode } from 'react'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { render, renderHook } from 'vitest-browser-react'

import { stopClock } from '@renderer/components/kit/testing'

import {
  followDataChanges,
  prefetch,
  resolveTemplate,
  useDataChange,
  useInfiniteFlatItems,
  useInfiniteQuery,
  useInvalidateCache,
  useMutation,
  usePaginatedQuery,
  useQuery,
  useReadCache,
  useWriteCache,
} from '.'

/** What the server holds. */
let topics: Topic[] = []
const topic = (id: string, name = id) => ({ id, name }) as Topic
const requests = (path: string) => mainProcess.requests.filter((request) => request.path === path)

beforeEach(() => {
  mainProcess.requests.length = 0
  topics = ['a', 'b', 'c', 'd', 'e'].map((id) => topic(id))
  mainProcess.serve('GET', '/topics', ({ params }) => {
    const { cursor, limit = 2, q = '' } = params as { cursor?: string; limit?: number; q?: string }
    const found = topics.filter(({ name }) => name.includes(q))
    const start = cursor ? found.findIndex(({ id }) => id > cursor) : 0
    const items = start < 0 ? [] : found.slice(start, start + limit)
    const isLast = items.at(-1) === found.at(-1)
    return { items, nextCursor: isLast ? undefined : items.at(-1)!.id }
  })
})

/** Each test has a cache of its own as far as it can tell. */
let lists = 0
const ownList = () => ({ q: '', list: ++lists }) as { q: string }

/** Reads every field, so that it follows them all. */
const renderAll = <Result extends object>(useHook: () => Result) => renderHook(() => ({ ...useHook() }))

describe('a query', () => {
  it('shares its entry by value, and keeps what did not change', async () => {
    // After some seconds the second one would ask again.
    stopClock()
    const query = ownList()
    const first = await renderAll(() => useQuery('/topics', { query }))
    const second = await renderAll(() => useQuery('/topics', { query: { ...query, cursor: undefined } }))
    await vi.waitFor(() => expect(second.result.current.data?.items).toHaveLength(2))
    expect(requests('/topics')).toHaveLength(1)

    const [a, b] = first.result.current.data!.items
    topics = [topic('Z'), topic('a'), topic('b', 'renamed')]
    await first.act(() => first.result.current.refetch())
    const { items } = first.result.current.data!
    expect(items.map(({ name }) => name)).toEqual(['Z', 'a'])
    expect(items[1]).toBe(a)
    topics = topics.slice(1)
    await first.act(() => first.result.current.refetch())
    expect(first.result.current.data!.items[0]).toBe(a)
    expect(first.result.current.data!.items[1]).not.toBe(b)

    const before = second.result.current.data
    await first.act(() => first.result.current.refetch())
    expect(second.result.current.data).toBe(before)
  })

  it('draws a component again only for what it reads', async () => {
    const query = ownList()
    let draws = 0
    const { result, act } = await renderHook(() => {
      const { data, refetch } = useQuery('/topics', { query })
      draws += 1
      return { data, refetch }
    })
    await vi.waitFor(() => expect(result.current.data).toBeDefined())
    const before = draws
    await act(() => result.current.refetch())
    expect(draws).toBe(before)
  })

  it('asks for nothing while it is off, and says which param is missing', async () => {
    const { result } = await renderHook(() =>
      useQuery('/topics/:topicId', { params: { topicId: '' }, enabled: false }),
    )
    expect(result.current).toMatchObject({ data: undefined, isLoading: false })
    expect(mainProcess.requests).toEqual([])
    expect(() => resolveTemplate('/topics/:topicId', { id: 1 })).toThrow(
      'Missing param "topicId" for path "/topics/:topicId"',
    )
    const parts = { providerId: 'x', modelId: 'a/b::c' }
    const template = '/providers/:providerId/models/:modelId*/image-generation-support'
    expect(resolveTemplate(template, parts)).toBe('/providers/x/models/a/b::c/image-generation-support')
    expect(resolveTemplate('/providers/:providerId/models:resolve', parts)).toBe(
      '/providers/x/models:resolve',
    )
  })

  it('tells the failure and keeps the data that it had', async () => {
    const { result, act } = await renderAll(() => useQuery('/topics/latest'))
    await vi.waitFor(() => expect(result.current.error).toMatchObject({ code: 'NOT_FOUND', status: 404 }))
    mainProcess.serve('GET', '/topics/latest', () => ({ topic: topic('a') }))
    await act(() => result.current.refetch())
    expect(result.current).toMatchObject({ data: { topic: { id: 'a' } }, error: undefined })
    mainProcess.serve('GET', '/topics/latest', () => Promise.reject(new Error('broken')))
    await act(() => result.current.refetch())
    expect(result.current.data?.topic?.id).toBe('a')
    expect(result.current.error?.message).toContain('broken')
  })

  it('is forgotten when nobody has looked at it for long', async () => {
    const [seen, left] = [ownList(), ownList()]
    const shown = await renderAll(() => useQuery('/topics', { query: seen }))
    await (await renderAll(() => useQuery('/topics', { query: left }))).unmount()
    await vi.waitFor(() => expect(shown.result.current.data).toBeDefined())
    const { result: read } = await renderHook(() => useReadCache())
    expect(read.current('/topics', left)).toBeDefined()
    for (let i = 0; i < 500; i++) await prefetch('/topics', { query: ownList() })
    expect(read.current('/topics', left)).toBeUndefined()
    expect(read.current('/topics', seen)).toBeDefined()
  })

  it('shows at once what was fetched or written before', async () => {
    await prefetch('/topics', { query: { q: 'prefetched' } })
    const { result } = await renderHook(() => useQuery('/topics', { query: { q: 'prefetched' } }))
    expect(result.current.data).toEqual({ items: [], nextCursor: undefined })

    mainProcess.serve('GET', '/topics/w', () => topic('w', 'stored'))
    const path = resolveTemplate('/topics/:topicId', { topicId: 'w' })
    const cache = await renderHook(() => ({ read: useReadCache(), write: useWriteCache() }))
    expect(cache.result.current.read(path)).toBeUndefined()
    await cache.result.current.write(path, topic('w', 'written'))
    expect(cache.result.current.read(path)?.name).toBe('written')
  })
})

describe('a list that grows', () => {
  const useList = (query: { q: string }, limit = 2) => {
    const list = useInfiniteQuery('/topics', { query, limit })
    const names = useInfiniteFlatItems(list.pages).map(({ name }) => name)
    return { ...list, names }
  }

  it('asks for one page more until there is none', async () => {
    const query = ownList()
    const { result, act } = await renderHook(() => useList(query))
    await vi.waitFor(() => expect(result.current.names).toEqual(['a', 'b']))
    // A reader who scrolls fast asks many times.
    await act(() =>
      Promise.all([result.current.loadNext(), result.current.loadNext(), result.current.loadNext()]),
    )
    expect(result.current.names).toEqual(['a', 'b', 'c', 'd'])
    await act(() => result.current.loadNext())
    expect(result.current).toMatchObject({ names: ['a', 'b', 'c', 'd', 'e'], hasNext: false })
    const asked = mainProcess.requests.length
    await act(() => result.current.loadNext())
    expect(mainProcess.requests).toHaveLength(asked)
    await act(() => result.current.reset())
    expect(result.current).toMatchObject({ names: ['a', 'b'], hasNext: true })
  })

  it('refreshes every loaded page, and keeps items that moved to another one', async () => {
    const query = ownList()
    const { result, act } = await renderHook(() => useList(query))
    await vi.waitFor(() => expect(result.current.pages).toHaveLength(1))
    await act(() => result.current.loadNext())
    const [, b] = result.current.pages[0]!.items
    const [c] = result.current.pages[1]!.items

    topics = topics.map((old) => (old.id === 'd' ? topic('d', 'renamed') : old))
    const invalidate = (await renderHook(useInvalidateCache)).result.current
    await act(() => invalidate('/topics/*'))
    expect(result.current.names).toContain('d')
    await act(() => invalidate('/topics'))
    expect(result.current.names).toEqual(['a', 'b', 'c', 'renamed'])
    expect(result.current.pages[1]!.items[0]).toBe(c)

    topics = [topic('Z'), ...topics]
    await act(() => invalidate())
    expect(result.current.names).toEqual(['Z', 'a', 'b', 'c'])
    expect(result.current.pages[1]!.items).toEqual([b, c])
    expect(result.current.pages[1]!.items[0]).toBe(b)
  })

  it('reverses pages for lists that begin at their newest end', async () => {
    const pages = [{ items: [3, 4] }, { items: [1, 2] }]
    const { result } = await renderHook(() => [
      useInfiniteFlatItems(pages, { reversePages: true }),
      useInfiniteFlatItems(pages, { reverseItems: true }),
    ])
    expect(result.current).toEqual([
      [1, 2, 3, 4],
      [4, 3, 2, 1],
    ])
  })
})

it('turns numbered pages, and begins at the first one of another query', async () => {
  mainProcess.serve('GET', '/assistants', ({ params }) => ({ items: [params], total: 25, page: 1 }))
  const { result, act, rerender } = await renderHook(
    (search: string | undefined) => ({ ...usePaginatedQuery('/assistants', { query: { search } }) }),
    { initialProps: 'x' },
  )
  await vi.waitFor(() => expect(result.current).toMatchObject({ total: 25, hasNext: true }))
  await act(() => result.current.nextPage())
  await act(() => result.current.nextPage())
  await vi.waitFor(() => expect(result.current.items).toEqual([{ search: 'x', page: 3, limit: 10 }]))
  expect(result.current).toMatchObject({ page: 3, hasNext: false, hasPrev: true })
  await rerender('y')
  expect(result.current.page).toBe(1)
})

describe('a mutation', () => {
  const rename = { params: { topicId: 'a' }, body: { name: 'new' } }
  beforeEach(() => {
    mainProcess.serve('PATCH', '/topics/a', ({ body }) => {
      const { name } = body as { name: string }
      topics = topics.map((old) => (old.id === 'a' ? topic('a', name) : old))
      return topics[0]
    })
  })

  it('has refreshed the lists that it names when it ends', async () => {
    const query = ownList()
    const list = await renderAll(() => useInfiniteQuery('/topics', { query, limit: 2 }))
    await vi.waitFor(() => expect(list.result.current.pages).toHaveLength(1))
    const refresh = vi.fn(() => ['/topics'])
    const { result, act } = await renderHook(() => useMutation('PATCH', '/topics/:topicId', { refresh }))
    const answer = await act(() => result.current.trigger(rename))
    expect(answer).toBeUndefined()
    expect(refresh).toHaveBeenCalledExactlyOnceWith({ args: rename, result: topic('a', 'new') })
    expect(list.result.current.pages[0]!.items[0]!.name).toBe('new')
  })

  it('succeeds when only the refresh fails', async () => {
    const onSuccess = vi.fn()
    const { result } = await renderHook(() =>
      useMutation('PATCH', '/topics/:topicId', { refresh: ['/topics*'], onSuccess }),
    )
    expect(await result.current.trigger(rename)).toEqual(topic('a', 'new'))
    expect(onSuccess).toHaveBeenCalledOnce()
    expect(mainProcess.logged.at(-1)!.message).toBe(
      'Refresh failed after successful PATCH /topics/:topicId; cache may be stale',
    )
  })

  it('shows a hoped-for result at once and takes it back when it fails', async () => {
    mainProcess.serve('GET', '/topics/o', () => topic('o', 'stored'))
    const refused = Promise.withResolvers<never>()
    mainProcess.serve('PATCH', '/topics/o', () => refused.promise)
    const { result } = await renderAll(() => useQuery('/topics/:topicId', { params: { topicId: 'o' } }))
    await vi.waitFor(() => expect(result.current.data?.name).toBe('stored'))

    const onError = vi.fn()
    const mutation = await renderHook(() =>
      useMutation('PATCH', '/topics/:topicId', { optimisticData: topic('o', 'hoped'), onError }),
    )
    const outcome = mutation.result.current.trigger({ params: { topicId: 'o' }, body: { name: 'hoped' } })
    await vi.waitFor(() => expect(result.current.data?.name).toBe('hoped'))
    await vi.waitFor(() => expect(mutation.result.current.isLoading).toBe(true))
    refused.reject(new Error('no'))
    await expect(outcome).rejects.toMatchObject({ code: 'INTERNAL_SERVER_ERROR' })
    await vi.waitFor(() => expect(result.current.data?.name).toBe('stored'))
    expect(onError).toHaveBeenCalledOnce()
    await vi.waitFor(() => expect(mutation.result.current).toMatchObject({ isLoading: false, error: {} }))
  })
})

describe('what another window changes', () => {
  const settle = () => new Promise((resolve) => setTimeout(resolve, 100))

  it('is shown, with one fetch for each answer that it concerns', async () => {
    const stop = followDataChanges()
    const query = ownList()
    mainProcess.serve('GET', '/topics/a', () => topics.find(({ id }) => id === 'a'))
    mainProcess.serve('GET', '/topics/b', () => topics.find(({ id }) => id === 'b'))
    const { result } = await renderHook(() => ({
      list: useQuery('/topics', { query }).data,
      a: useQuery('/topics/:topicId', { params: { topicId: 'a' } }).data,
      b: useQuery('/topics/:topicId', { params: { topicId: 'b' } }).data,
    }))
    await vi.waitFor(() => expect(result.current).toMatchObject({ list: {}, a: {}, b: {} }))
    mainProcess.requests.length = 0

    const change = (name: string) => {
      topics = topics.map((old) => (old.id === 'a' ? topic('a', name) : old))
      mainProcess.tellDataChange([
        { endpoint: '/topics', entityIds: ['a'] },
        { endpoint: '/topics/:topicId', entityIds: ['a'] },
      ])
    }
    change('elsewhere')
    await vi.waitFor(() => expect(result.current.a?.name).toBe('elsewhere'))
    expect(result.current.list?.items[0]).toEqual(topic('a', 'elsewhere'))
    await settle()
    expect(mainProcess.requests.map(({ path }) => path).toSorted()).toEqual(['/topics', '/topics/a'])

    // The window's own write refreshes what it names; the notice adds nothing.
    mainProcess.serve('PATCH', '/topics/a', () => change('here'))
    const { result: mutation } = await renderHook(() =>
      useMutation('PATCH', '/topics/:topicId', { refresh: ['/topics', '/topics/*'] }),
    )
    mainProcess.requests.length = 0
    await mutation.current.trigger({ params: { topicId: 'a' }, body: {} })
    await settle()
    expect(result.current.list?.items[0]!.name).toBe('here')
    expect(requests('/topics')).toHaveLength(1)
    stop()
  })

  it('concerns only the lists that it names', async () => {
    const stop = followDataChanges()
    for (const id of ['a', 'b']) mainProcess.serve('GET', `/topics/${id}/messages`, () => ({ items: [] }))
    const { result } = await renderHook(() =>
      ['a', 'b'].map((topicId) => useQuery('/topics/:topicId/messages', { params: { topicId } }).data),
    )
    await vi.waitFor(() => expect(result.current).toMatchObject([{}, {}]))
    mainProcess.requests.length = 0
    mainProcess.tellDataChange([
      { endpoint: '/topics/:topicId/messages', params: { topicId: 'b' }, entityIds: ['m'] },
    ])
    await settle()
    expect(mainProcess.requests.map(({ path }) => path)).toEqual(['/topics/b/messages'])
    stop()
  })
})

it('keeps the last lists that somebody has left, and lets go of those before', async () => {
  const queries = Array.from({ length: 35 }, ownList)
  const open = (query: { q: string }) => renderAll(() => useInfiniteQuery('/topics', { query }))
  for (const query of queries) {
    const { result, unmount } = await open(query)
    await vi.waitFor(() => expect(result.current.pages).toHaveLength(1))
    await unmount()
  }
  expect((await open(queries.at(-1)!)).result.current.pages).toHaveLength(1)
  expect((await open(queries[0]!)).result.current.pages).toHaveLength(0)
})

describe('a hidden tab', () => {
  const Tab = ({ isShown, children }: { isShown: boolean; children: ReactNode }) => (
    <Activity mode={isShown ? 'visible' : 'hidden'}>{children}</Activity>
  )

  it('is up to date when it shows again, though nobody fetched for it meanwhile', async () => {
    const query = ownList()
    const seen = vi.fn()
    const Names = memo(() => {
      useDataChange(['/topics', '/pins'], seen)
      const list = useInfiniteQuery('/topics', { query, limit: 2 })
      return useInfiniteFlatItems(list.pages).map(({ name }) => <p key={name}>{name}</p>)
    })
    const content = <Names />
    const screen = await render(<Tab isShown>{content}</Tab>)
    await expect.element(screen.getByText('b')).toBeVisible()

    await screen.rerender(<Tab isShown={false}>{content}</Tab>)
    topics = [topic('a'), topic('b', 'changed')]
    const invalidate = (await renderHook(useInvalidateCache)).result.current
    await invalidate(['/topics'])
    mainProcess.tellDataChange([{ endpoint: '/topics', entityIds: ['b'] }, { endpoint: '/tags' }])
    expect(seen).not.toHaveBeenCalled()

    await screen.rerender(<Tab isShown>{content}</Tab>)
    await expect.element(screen.getByText('changed')).toBeVisible()
    expect(seen).toHaveBeenCalledExactlyOnceWith([{ endpoint: '/topics' }])
    mainProcess.tellDataChange([{ endpoint: '/pins', kind: 'membership' }])
    expect(seen).toHaveBeenLastCalledWith([{ endpoint: '/pins', kind: 'membership' }])
  })
})
