import { mainProcess } from '@renderer/services/testing'

import { expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'

import { useInfiniteQuery, useQuery } from '../dataApi'
import { useReorder } from './useReorder'

it('shows the new order at once, and the stored one again when it is refused', async () => {
  const list = (ids: string) => ids.split('').map((id) => ({ id }))
  let stored = list('abc')
  mainProcess.serve('GET', '/assistants', () => ({ items: stored, total: 3, page: 1 }))
  const query = { limit: 500 }
  const { result } = await renderHook(() => ({
    data: useQuery('/assistants', { query }).data,
    ...useReorder('/assistants', { query }),
  }))
  const shown = () => result.current.data?.items.map(({ id }) => id).join('')
  await vi.waitFor(() => expect(shown()).toBe('abc'))

  const answer = Promise.withResolvers<void>()
  mainProcess.serve('PATCH', '/assistants/order:batch', () => answer.promise)
  const storing = result.current.applyReorderedList(list('cab'))
  await vi.waitFor(() => expect(shown()).toBe('cab'))
  expect(result.current.data?.total).toBe(3)
  expect(mainProcess.requests.at(-1)!.body).toEqual({ moves: [{ id: 'c', anchor: { position: 'first' } }] })
  stored = list('cab')
  answer.resolve()
  await storing

  mainProcess.serve('PATCH', '/assistants/b/order', () => Promise.reject(new Error('locked')))
  await expect(result.current.moveItem('b', { before: 'c' })).rejects.toThrow('locked')
  await vi.waitFor(() => expect(shown()).toBe('cab'))
})

it('reorders the pages of a list that grows', async () => {
  let stored = ['a', 'b', 'c', 'd']
  mainProcess.serve('GET', '/agents', ({ params }) => {
    const start = Number(params?.['cursor'] ?? 0)
    const items = stored.slice(start, start + 2).map((id) => ({ id }))
    return { items, nextCursor: start ? undefined : '2' }
  })
  const { result } = await renderHook(() => ({
    ...useInfiniteQuery('/agents', { limit: 2 }),
    ...useReorder('/agents', { limit: 2 }),
  }))
  const shown = () => result.current.pages.map(({ items }) => items.map(({ id }) => id).join('')).join()
  await vi.waitFor(() => expect(shown()).toBe('ab'))
  await result.current.loadNext()
  await vi.waitFor(() => expect(shown()).toBe('ab,cd'))

  const answer = Promise.withResolvers<void>()
  mainProcess.serve('PATCH', '/agents/d/order', () => answer.promise)
  const storing = result.current.moveItem('d', { before: 'b' })
  await vi.waitFor(() => expect(shown()).toBe('ad,bc'))
  stored = ['d', 'a', 'b', 'c'] // Somebody else was quicker.
  answer.resolve()
  await storing
  await vi.waitFor(() => expect(shown()).toBe('da,bc'))
})
