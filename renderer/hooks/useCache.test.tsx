import { mainProcess } from '@renderer/services/testing'

import { Activity, memo } from 'react'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { render, renderHook } from 'vitest-browser-react'

import { STORAGE_PERSIST_KEY } from '@renderer/services/cache/persistStorage'

const running = (status: 'streaming' | 'done', turnId = 't') => {
  return { status, turnId, activeExecutions: [], awaitingApprovalAnchors: [] }
}

// The window opens while the main process still gathers what it shares.
const gate = Promise.withResolvers<void>()
const { getAllShared } = window.api.cache
window.api.cache.getAllShared = () => gate.promise.then(getAllShared)
localStorage.setItem(
  STORAGE_PERSIST_KEY,
  JSON.stringify({ 'ui.sidebar.width': 200, 'ui.forgotten': 1, 'ui.emoji.recently_used': null }),
)
const { CacheService, cacheService } = await import('@renderer/services/cache/CacheService')
const hooks = await import('./useCache')

afterEach(() => (mainProcess.synced.length = 0))
const readStorage = () => JSON.parse(localStorage.getItem(STORAGE_PERSIST_KEY)!) as Record<string, unknown>

describe('a shared value', () => {
  it('is never reset by a window that opens', async () => {
    mainProcess.sharedCache = {
      'feature.api_gateway.running': { value: true },
      'topic.stream.statuses.old': { value: running('streaming') },
      'topic.stream.statuses.ended': { value: running('done'), expireAt: Date.now() - 1 },
    }
    const gateway = await renderHook(() => hooks.useSharedCache('feature.api_gateway.running', false))
    const progress = await renderHook(() => hooks.useSharedCache('knowledge.copy_progress.a', 0))
    expect(gateway.result.current[0]).toBe(false)
    expect(mainProcess.synced).toEqual([])
    expect(cacheService.isSharedCacheReady()).toBe(false)

    // Newer than what the main process has gathered.
    cacheService.setShared('topic.stream.statuses.old', running('done'))
    mainProcess.syncCache({ type: 'shared', key: 'knowledge.embedding_progress.a', value: 50 })
    mainProcess.sharedCache['knowledge.embedding_progress.a'] = { value: 10 }
    gate.resolve()
    await vi.waitFor(() => expect(gateway.result.current[0]).toBe(true))
    expect(cacheService.getShared('topic.stream.statuses.old')?.status).toBe('done')
    expect(cacheService.getShared('knowledge.embedding_progress.a')).toBe(50)
    expect(cacheService.hasShared('topic.stream.statuses.ended')).toBe(false)
    // What truly was absent has its first value now, in every window.
    expect(progress.result.current[0]).toBe(0)
    expect(mainProcess.synced.map(({ key }) => key)).toEqual([
      'topic.stream.statuses.old',
      'knowledge.copy_progress.a',
    ])
  })

  it('reaches the other windows when it changes, and keeps its identity while it does not', async () => {
    const { result } = await renderHook(() => hooks.useSharedCacheValue('topic.stream.statuses.x'))
    expect(result.current).toBeUndefined()
    mainProcess.syncCache({ type: 'shared', key: 'topic.stream.statuses.x', value: running('streaming') })
    await vi.waitFor(() => expect(result.current?.status).toBe('streaming'))
    const before = result.current
    mainProcess.syncCache({ type: 'shared', key: 'topic.stream.statuses.x', value: running('streaming') })
    cacheService.setShared('topic.stream.statuses.x', running('streaming'))
    expect(result.current).toBe(before)
    expect(mainProcess.synced).toEqual([])

    cacheService.setShared('topic.stream.statuses.x', running('streaming'), 60_000)
    expect(mainProcess.synced).toMatchObject([{ type: 'shared', expireAt: expect.any(Number) as number }])
    mainProcess.syncCache({ type: 'shared', key: 'topic.stream.statuses.x' })
    await vi.waitFor(() => expect(result.current).toBeUndefined())
  })

  it('can be followed with others, for what they say together', async () => {
    const keys = ['a', 'b'].map((id) => `mcp.status.${id}` as const)
    const status = (state: 'connected' | 'error', lastCheckedAt: number) => ({ state, lastCheckedAt })
    let draws = 0
    const { result } = await renderHook(() => {
      draws += 1
      return hooks.useSharedCacheSelector(keys, (values) => values.map((value) => value?.state))
    })
    cacheService.setShared('mcp.status.a', status('connected', 1))
    await vi.waitFor(() => expect(result.current).toEqual(['connected', undefined]))
    const before = { draws, selection: result.current }
    cacheService.setShared('mcp.status.a', status('connected', 2))
    await new Promise((resolve) => setTimeout(resolve, 20))
    expect({ draws, selection: result.current }).toEqual(before)
    expect(result.current).toBe(before.selection)
  })
})

describe('a value of the window', () => {
  it('stays while a component shows it, and goes when asked to afterwards', async () => {
    const Renaming = memo(() => <p>{hooks.useCache('topic.renaming', ['a'])[0].join()}</p>)
    const content = <Renaming />
    const screen = await render(<Activity mode="visible">{content}</Activity>)
    expect(cacheService.delete('topic.renaming')).toBe(false)
    await screen.rerender(<Activity mode="hidden">{content}</Activity>)
    cacheService.set('topic.renaming', ['b'])
    await screen.rerender(<Activity mode="visible">{content}</Activity>)
    await expect.element(screen.getByText('b')).toBeVisible()
    await screen.unmount()
    expect([cacheService.delete('topic.renaming'), cacheService.has('topic.renaming')]).toEqual([true, false])
  })

  it('counts as absent once its time is over', () => {
    vi.useFakeTimers()
    const told = vi.fn()
    cacheService.subscribe('draft', told)
    cacheService.setCasual('draft', { text: 'a' }, 1000)
    vi.advanceTimersByTime(900)
    cacheService.setCasual('draft', { text: 'a' }, 1000)
    vi.advanceTimersByTime(900)
    expect(cacheService.getCasual('draft')).toEqual({ text: 'a' })
    expect(told).toHaveBeenCalledTimes(1)
    vi.advanceTimersByTime(200)
    expect(cacheService.getCasual('draft')).toBeUndefined()
    cacheService.setCasual('draft', { text: 'a' })
    expect(told).toHaveBeenCalledTimes(2)
    vi.useRealTimers()
  })

  it('is set by a function of the current one', async () => {
    const { result } = await renderHook(() => hooks.useCache('topic.newly_renamed'))
    const [, setValue] = result.current
    setValue((ids) => [...ids, 'a'])
    setValue((ids) => [...ids, 'b'])
    await vi.waitFor(() => expect(result.current[0]).toEqual(['a', 'b']))
  })
})

describe('a value that outlives the program', () => {
  it('is found again, without those that nobody knows', () => {
    expect(cacheService.getPersist('ui.sidebar.width')).toBe(200)
    expect(cacheService.getPersist('ui.emoji.recently_used')).toBeNull()
    expect(cacheService.getPersist('ui.right_pane.width')).toBe(280)
  })

  it('is saved soon, and does not undo what another window has saved', async () => {
    const { result } = await renderHook(() => hooks.usePersistCache('ui.right_pane.width'))
    result.current[1]((width) => width + 20)
    localStorage.setItem(STORAGE_PERSIST_KEY, JSON.stringify({ ...readStorage(), 'ui.sidebar.width': 50 }))
    await vi.waitFor(() => expect(readStorage()).toMatchObject({ 'ui.right_pane.width': 300 }))
    expect(readStorage()).toMatchObject({ 'ui.sidebar.width': 50 })
    expect(readStorage()).not.toHaveProperty('ui.forgotten')
    expect(mainProcess.synced).toEqual([{ type: 'persist', key: 'ui.right_pane.width', value: 300 }])

    mainProcess.syncCache({ type: 'persist', key: 'ui.right_pane.width', value: 310 })
    await vi.waitFor(() => expect(result.current[0]).toBe(310))
    result.current[1](320)
    window.dispatchEvent(new Event('pagehide'))
    expect(readStorage()).toMatchObject({ 'ui.right_pane.width': 320 })
  })

  it.each(['{', 'null'])('begins anew when the storage holds %j', (text) => {
    localStorage.setItem(STORAGE_PERSIST_KEY, text)
    expect(new CacheService().getPersist('ui.sidebar.width')).toBe(50)
    expect(localStorage.getItem(STORAGE_PERSIST_KEY)).toBeNull()
  })
})

it('tells who holds what', () => {
  cacheService.setCasual('mine', 'xy', 1000)
  const { summary, details } = cacheService.getStats(true)
  expect(details.memory.find(({ key }) => key === 'mine')).toMatchObject({ hasTTL: true, hookCount: 0 })
  expect(summary.total.totalCount).toBe(
    summary.memory.totalCount + summary.shared.totalCount + summary.persist.totalCount,
  )
  expect(cacheService.getStats().details.memory).toEqual([])
})

it.each([
  [[1, 2], [1, 2], true],
  [['a'], { 0: 'a' }, false],
  [{ a: undefined }, { b: undefined }, false],
  [new URL('http://a.b'), new URL('http://a.b'), false],
  [null, {}, false],
])('compares %o with %o one level deep: %s', (left, right, isEqual) => {
  expect(hooks.shallowEqual(left, right)).toBe(isEqual)
})
