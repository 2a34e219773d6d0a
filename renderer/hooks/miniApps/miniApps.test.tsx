import { mainProcess } from '@renderer/services/testing'

import type { MiniApp } from '@shared/data/miniApp'
import { beforeAll, expect, it, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'

import { initI18n } from '@renderer/i18n'

import { evictWithPinExemption, miniAppIdFromTabUrl, useMiniApps } from '.'

beforeAll(initI18n)

const apps = Array.from('abcde', (appId) => ({ appId }))

it.each([
  [5, [], 'abcde', ''],
  [3, [], 'cde', 'ab'],
  [3, ['a'], 'ade', 'bc'],
  [3, ['a', 'b', 'c', 'd', 'e'], 'abcde', ''],
  [3, null, 'abcde', ''],
])('keeps %d apps alive with %j pinned', (cap, pinned, keep, evicted) => {
  const result = evictWithPinExemption(apps, cap, pinned && new Set(pinned))
  const join = (list: typeof apps) => list.map(({ appId }) => appId).join('')
  expect([join(result.keep), join(result.evicted)]).toEqual([keep, evicted])
})

it.each([
  ['/app/mini-app/x/y', 'x'],
  ['/app/mini-app/', null],
  ['/app/mini-app//y', null],
  ['/app/chat', null],
])('reads the app of %s', (url, id) => expect(miniAppIdFromTabUrl(url)).toBe(id))

it('offers the apps of the region, puts them in order, and says how many could not be changed', async () => {
  const app = (appId: string, more: Partial<MiniApp> = {}) =>
    ({ appId, status: 'enabled', ...more }) as MiniApp
  const stored = [
    app('a'),
    app('cn', { supportedRegions: ['CN'] }),
    app('b'),
    app('off', { status: 'disabled' }),
  ]
  mainProcess.answer('system.get_ip_country', () => 'DE')
  mainProcess.serve('GET', '/mini-apps', () => stored)
  mainProcess.serve('PATCH', '/mini-apps/a', () => app('a'))
  const moved = vi.fn()
  mainProcess.serve('PATCH', '/mini-apps/order:batch', ({ body }) => void moved(body))
  mainProcess.serve('PATCH', '/mini-apps/b/order', ({ body }) => void moved(body))
  const { result, act } = await renderHook(() => useMiniApps())
  const shown = () => result.current.miniApps.map(({ appId }) => appId).join()
  await vi.waitFor(() => expect(shown()).toBe('a,b'))
  expect(result.current.disabled).toHaveLength(1)

  const [a, b] = result.current.miniApps
  await act(() => result.current.reorderMiniAppsByStatus('visible', [b!, a!]))
  // The app that isn't offered here keeps its place between them.
  expect(JSON.stringify(moved.mock.calls)).not.toContain('off')
  expect(moved).toHaveBeenCalledOnce()

  const changes = ['a', 'b'].map((appId) => ({ appId, status: 'disabled' as const }))
  await expect(result.current.setAppStatusBulk(changes)).rejects.toThrow('1 of 2 apps')
})
