import { mainProcess } from '@renderer/services/testing'

import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { TabRecord } from '@shared/data/cache'
import { expect, it } from 'vitest'
import { renderHook } from 'vitest-browser-react'

import { cacheService } from '@renderer/services/cache/CacheService'

import { resolveChatEntryTopicId } from './entryResolvers'
import { shouldLoadResourceViewSource } from './ResourceViewSourceProvider'
import { useCommitted } from './useCommitted'

it('shows the last complete state while the data is read again, and after it is switched off', async () => {
  const quiet = { enabled: true, isFullyLoaded: true, isRefreshing: false, error: undefined }
  const failure = new Error('locked')
  const [first, second] = [['a'], ['a', 'b']]
  const { result, rerender } = await renderHook(
    (props) => useCommitted({ topics: props!.topics }, props!.raw),
    {
      initialProps: {
        topics: first,
        raw: { ...quiet, isFullyLoaded: false, error: undefined as Error | undefined },
      },
    },
  )
  const show = async (topics: string[], raw: Partial<typeof quiet> & { error?: Error } = {}) => {
    await rerender({ topics, raw: { ...quiet, ...raw } })
    const { committed, ...state } = result.current
    return [committed?.topics, state]
  }
  const state = {
    isColdLoading: false,
    isBackgroundRefreshing: false,
    error: undefined,
    refreshError: undefined,
  }

  expect(result.current).toEqual({ ...state, committed: undefined, isColdLoading: true })
  expect(await show(first, { error: failure })).toEqual([
    undefined,
    { ...state, isColdLoading: true, error: failure },
  ])
  expect(await show(first)).toEqual([first, state])
  expect(await show(second, { isRefreshing: true })).toEqual([
    first,
    { ...state, isBackgroundRefreshing: true },
  ])
  expect(await show([], { error: failure })).toEqual([first, { ...state, refreshError: failure }])
  expect(await show([], { enabled: false })).toEqual([first, state])
  expect(await show(second)).toEqual([second, state])
})

it.each([
  ['/app/chat?topicId=1', 'assistants', true],
  ['/app/chat?topicId=1&view=message', 'assistants', false],
  ['/app/chat?view=message', 'assistants', true],
  ['/app/chat', 'agents', false],
  ['/app/chat', 'nobody', false],
])('%s needs the list of %s: %s', (url, appId, isNeeded) => {
  const tab = { id: 'a', type: 'route', url, title: '' } satisfies TabRecord
  expect(shouldLoadResourceViewSource([tab], 'a', appId)).toBe(isNeeded)
  expect(shouldLoadResourceViewSource([{ ...tab, isDormant: true }], 'a', appId)).toBe(false)
})

it('enters a chat where it was left, or the newest when that is gone', async () => {
  const gone = () => {
    throw DataApiErrorFactory.notFound('Topic', 'old')
  }
  cacheService.setPersist('ui.chat.last_used_topic_id', 'old')
  mainProcess.serve('GET', '/topics/old', () => ({ id: 'old' }))
  mainProcess.serve('GET', '/topics/latest', () => ({ topic: { id: 'new' } }))
  expect(await resolveChatEntryTopicId()).toBe('old')
  mainProcess.serve('GET', '/topics/old', gone)
  expect(await resolveChatEntryTopicId()).toBe('new')
  mainProcess.serve('GET', '/topics/latest', () => ({ topic: null }))
  expect(await resolveChatEntryTopicId()).toBeNull()
  mainProcess.serve('GET', '/topics/old', () => {
    throw new Error('locked')
  })
  await expect(resolveChatEntryTopicId()).rejects.toThrow('locked')
})
