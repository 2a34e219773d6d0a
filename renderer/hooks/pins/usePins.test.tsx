import { mainProcess } from '@renderer/services/testing'

import type { Pin } from '@shared/data/pin'
import { beforeEach, expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'

import { usePins } from '.'

let stored: Pin[]
const pin = (entityId: string, entityType: Pin['entityType'] = 'topic') =>
  ({ id: `pin-${entityId}`, entityType, entityId }) as Pin

beforeEach(() => {
  stored = [pin('a'), pin('m', 'model')]
  mainProcess.serve('GET', '/pins', () => stored)
  mainProcess.serve('POST', '/pins', ({ body }) => {
    const { entityId } = body as Pin
    stored = [...stored, pin(entityId)]
    return pin(entityId)
  })
  mainProcess.serve('DELETE', '/pins/pin-a', () => {
    stored = stored.filter(({ entityId }) => entityId !== 'a')
  })
})

async function showPins(options?: Parameters<typeof usePins>[1]) {
  const { result } = await renderHook(() => usePins('topic', options))
  const isSettled = () =>
    vi.waitFor(() => expect(result.current).toMatchObject({ isRefreshing: false, isMutating: false }))
  await isSettled()
  // The test before left its own pins in the cache.
  await result.current.refetch()
  await isSettled()
  return { result, isSettled }
}

it('pins and unpins one after the other, and says when it did neither', async () => {
  const { result, isSettled } = await showPins()
  expect(result.current.pinnedIds).toEqual(['a'])
  const both = [result.current.togglePin('b'), result.current.togglePin('c')]
  expect(await Promise.all(both)).toEqual([true, false])
  await isSettled()
  expect(result.current.pinnedIds).toEqual(['a', 'b'])
  expect(await result.current.togglePin('a')).toBe(true)
  await vi.waitFor(() => expect(result.current.pinnedIds).toEqual(['b']))
})

it('sets pins one after the other that come faster than they are stored', async () => {
  const { result } = await showPins()
  const all = ['b', 'c', 'd'].map((id) => result.current.togglePinSoon(id))
  expect(await Promise.all(all)).toEqual([true, true, true])
  expect(new Set(stored.map(({ entityId }) => entityId))).toEqual(new Set(['a', 'b', 'c', 'd', 'm']))
})

it('goes on after a failure', async () => {
  const { result, isSettled } = await showPins()
  mainProcess.serve('DELETE', '/pins/pin-a', () => Promise.reject(new Error('locked')))
  await expect(result.current.togglePin('a')).rejects.toThrow('locked')
  await isSettled()
  expect(await result.current.togglePin('b')).toBe(true)
})

it('does nothing while it is switched off', async () => {
  const { result } = await showPins({ enabled: false })
  expect(result.current.pinnedIds).toEqual([])
  expect(await result.current.togglePin('a')).toBe(false)
})
