import { mainProcess } from '@renderer/services/testing'

import { expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'

import { useQuery } from '../dataApi'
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
