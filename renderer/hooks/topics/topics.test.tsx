import { mainProcess } from '@renderer/services/testing'

import { Activity } from 'react'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'

import { cacheService } from '@renderer/services/cache/CacheService'

import {
  finishTopicRenaming,
  mapApiTopicToRendererTopic,
  startTopicRenaming,
  useTemporaryTopic,
  useTopicAutoRenameSync,
  useTopics,
  useTopicDbRefreshOnAwaitingApproval,
  useTopicStreamStatus,
} from '.'

const topic = (id: string, name = id) => ({ id, name }) as Parameters<typeof mapApiTopicToRendererTopic>[0]
const sent = () => mainProcess.requests.map(({ method, path }) => `${method} ${path}`)
beforeEach(() => (mainProcess.requests.length = 0))

describe('the list of topics', () => {
  it('loads itself whole, and follows the names that the program gives', async () => {
    let names = ['a', 'b', 'c']
    mainProcess.serve('GET', '/topics', ({ params }) => {
      const { cursor = '0', q } = params as { cursor?: string; q?: string }
      expect(q).toBeUndefined()
      const next = Number(cursor) + 1
      return {
        items: [topic(cursor, names[Number(cursor)])],
        nextCursor: next < 3 ? String(next) : undefined,
      }
    })
    const { result } = await renderHook(() => {
      useTopicAutoRenameSync()
      return useTopics({ q: '   ', loadAll: true })
    })
    await vi.waitFor(() => expect(result.current.isFullyLoaded).toBe(true))
    expect(result.current.topics.map(({ name }) => name)).toEqual(['a', 'b', 'c'])
    expect(sent()).toHaveLength(3)

    const [first] = result.current.topics
    names = ['a', 'b', 'new']
    mainProcess.emit('ai.topic.auto_renamed', { topicId: '2' })
    await vi.waitFor(() => expect(result.current.topics[2]!.name).toBe('new'))
    expect(result.current.topics[0]).toBe(first)
  })
})

describe('a temporary topic', () => {
  beforeEach(() => {
    let made = 0
    mainProcess.serve('POST', '/temporary/topics', () => topic(`t${++made}`))
    for (const id of ['t1', 't2']) mainProcess.serve('DELETE', `/temporary/topics/${id}`, () => undefined)
  })

  it('is given back when nothing came of it, however late it arrives', async () => {
    const { result, rerender, unmount } = await renderHook(
      (assistantId: string | null | undefined) => useTemporaryTopic({ assistantId }),
      { initialProps: null },
    )
    await vi.waitFor(() => expect(result.current).toMatchObject({ topicId: 't1', ready: true }))
    await rerender('other')
    await unmount()
    await vi.waitFor(() =>
      expect(sent()).toEqual([
        'POST /temporary/topics',
        'DELETE /temporary/topics/t1',
        'POST /temporary/topics',
        'DELETE /temporary/topics/t2',
      ]),
    )
    expect(mainProcess.requests.map(({ body }) => body)).toEqual([
      {},
      undefined,
      { assistantId: 'other' },
      undefined,
    ])
  })

  it('becomes an ordinary one with a name that may still change', async () => {
    mainProcess.serve('POST', '/temporary/topics/t1/persist', () => undefined)
    mainProcess.serve('PATCH', '/topics/t1', () => topic('t1'))
    let mode: 'visible' | 'hidden' = 'visible'
    const { result, rerender, unmount } = await renderHook(() => useTemporaryTopic({ assistantId: null }), {
      wrapper: ({ children }) => <Activity mode={mode}>{children}</Activity>,
    })
    await vi.waitFor(() => expect(result.current.ready).toBe(true))
    await result.current.persist(`  ${'x'.repeat(29)}😀 and more`)
    expect(mainProcess.requests.at(-1)!.body).toEqual({ name: 'x'.repeat(29), isNameManuallyEdited: false })
    mode = 'hidden'
    await rerender()
    mode = 'visible'
    await rerender()
    expect(result.current.topicId).toBe('t1')
    await unmount()
    expect(sent()).toEqual([
      'POST /temporary/topics',
      'POST /temporary/topics/t1/persist',
      'PATCH /topics/t1',
    ])
  })
})

describe('a turn', () => {
  const setStatus = (
    topicId: string,
    status: 'streaming' | 'done' | 'awaiting-approval',
    lastCompletedAt?: number,
  ) =>
    cacheService.setShared(`topic.stream.statuses.${topicId}`, {
      status,
      turnId: 't',
      activeExecutions: [],
      awaitingApprovalAnchors: [],
      lastCompletedAt,
    })

  it('reads the stored messages once it has stopped to ask', async () => {
    const refresh = vi.fn(() => Promise.reject(new Error('ignored')))
    const { rerender, act } = await renderHook(
      (topicId = 'a') => useTopicDbRefreshOnAwaitingApproval(topicId, refresh),
      { initialProps: 'a' },
    )
    const change = (...args: Parameters<typeof setStatus>) => act(() => setStatus(...args))
    await change('a', 'streaming')
    await change('a', 'awaiting-approval')
    expect(refresh).toHaveBeenCalledOnce()
    await change('a', 'streaming')
    await change('a', 'done')
    await change('a', 'streaming')
    setStatus('b', 'awaiting-approval')
    await rerender('b')
    expect(refresh).toHaveBeenCalledOnce()
  })

  it('is marked until the user has seen its end', async () => {
    const { result } = await renderHook(() => useTopicStreamStatus('s'))
    const empty = result.current.activeExecutions
    expect(result.current).toMatchObject({ status: undefined, isPending: false, isFulfilled: false })
    setStatus('s', 'streaming')
    await vi.waitFor(() => expect(result.current.isPending).toBe(true))
    setStatus('s', 'done', 1000)
    await vi.waitFor(() => expect(result.current.isFulfilled).toBe(true))
    result.current.markSeen()
    await vi.waitFor(() => expect(result.current.isFulfilled).toBe(false))
    expect(empty).toEqual([])
  })
})

it('marks names that are being found, and for a moment those that were', () => {
  vi.useFakeTimers()
  startTopicRenaming('r')
  startTopicRenaming('r')
  expect(cacheService.get('topic.renaming')).toEqual(['r'])
  finishTopicRenaming('r')
  expect([cacheService.get('topic.renaming'), cacheService.get('topic.newly_renamed')]).toEqual([[], ['r']])
  vi.advanceTimersByTime(700)
  expect(cacheService.get('topic.newly_renamed')).toEqual([])
  vi.useRealTimers()
})
