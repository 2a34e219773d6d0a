import { mainProcess } from '@renderer/services/testing'

import type { SearchRecent, TabRecord } from '@shared/data/cache'
import type { EntitySearchResult } from '@shared/data/search'
import { beforeAll, describe, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { renderHook } from 'vitest-browser-react'

import { renderUi } from '@renderer/components/kit/testing'
import { cacheService } from '@renderer/services/cache/CacheService'

import { definePages } from '../tabs/pages'
import { useTabActions, useTabs } from '../tabs/TabsProvider'
import { WindowShell } from '../window/WindowShell'
import { GlobalSearchPanel } from './GlobalSearchPanel'
import { createRecentEntryFromTab, upsertGlobalSearchRecentEntry } from './recents'
import { buildGlobalMessageSearchGroups, buildGlobalSearchGroups } from './results'
import { getUpdatedAtFromForTimeFilter } from './timeFilter'
import type { EntityFilter, MessageSearchResult } from './types'
import { useRecordRecents } from './useRecordRecents'

beforeAll(() => {
  const row = { icon: () => null, page: () => null, titleKey: 'title.settings' }
  definePages([
    { ...row, path: '/app/chat', isRepeatable: true },
    { ...row, path: '/settings' },
  ] as never)
})

const topics = (count: number): EntitySearchResult => ({
  query: 'x',
  groups: [
    {
      type: 'topic',
      items: Array.from({ length: count }, (_, index) => ({
        type: 'topic',
        id: `${index}`,
        title: `Reading ${index}`,
        updatedAt: '2026-12-30T10:00:00Z',
        target: { topicId: `${index}` },
      })),
    },
  ],
})
const message = (id: number, topicId = 'a') =>
  ({
    sourceType: 'topic',
    messageId: `${id}`,
    topicId,
    topicName: `Topic ${topicId}`,
    role: 'user',
    snippet: `reading number ${id}`,
    createdAt: new Date(id * 1000).toISOString(),
  }) as MessageSearchResult

describe('the results', () => {
  it.each<[EntityFilter, number, number, number | undefined]>([
    ['all', 5, 5, undefined],
    ['all', 6, 5, 1],
    ['topic', 6, 6, undefined],
  ])('for "%s" show of %d chats %d', (filter, count, shown, remainingCount) => {
    const response = topics(count)
    const [group] = buildGlobalSearchGroups({ query: 'x', filter, recentItems: [], response })
    expect(group).toMatchObject({ id: 'topic', total: count })
    expect(group!.items).toHaveLength(shown)
    expect(group!.footer).toEqual(
      remainingCount && { kind: 'expand-results', groupId: 'topic', remainingCount },
    )
  })

  it('name all messages and show a few, by conversation', () => {
    const messageItems = [message(9), message(1, 'b'), ...[8, 7, 6, 5].map((id) => message(id))]
    const [group] = buildGlobalSearchGroups({
      query: 'x',
      filter: 'all',
      recentItems: [],
      response: undefined,
      messageItems,
    })
    expect(group!.total).toBe(6)
    expect(group!.items.map(({ id }) => id.replace('message-', ''))).toEqual([
      'parent:topic:a',
      ...[6, 7, 8, 9].map((id) => `preview:topic:a:${id}`),
      'parent:topic:b',
      'preview:topic:b:1',
    ])
    const [conversation] = buildGlobalMessageSearchGroups({ items: messageItems })
    expect(conversation!.items.map(({ id }) => id)).toEqual([
      ...[5, 6, 7].map((id) => `topic:a:${id}`),
      'topic:a:more',
    ])
  })
})

describe('the places visited last', () => {
  const place = (url: string, lastAccessTime = 1): SearchRecent => ({
    type: 'route',
    url,
    title: url,
    lastAccessTime,
  })

  it('are twenty, each once, and the same list when nothing changed', () => {
    let list: readonly SearchRecent[] = []
    for (let time = 1; time <= 21; time += 1) {
      list = upsertGlobalSearchRecentEntry(list, place(`/app/chat/${time}`, time))
    }
    expect(list).toHaveLength(20)
    expect(list.at(-1)!.title).toBe('/app/chat/2')
    expect(upsertGlobalSearchRecentEntry(list, list[0]!)).toBe(list)
    list = upsertGlobalSearchRecentEntry(list, place('/app/chat/5', 30))
    expect(list.map(({ title }) => title).slice(0, 2)).toEqual(['/app/chat/5', '/app/chat/21'])
    expect(list).toHaveLength(20)
    // Whoever walks through the settings comes back to one place, and finds the others still there.
    for (let time = 40; time < 60; time += 1) {
      list = upsertGlobalSearchRecentEntry(list, place(`/settings/${time}`, time))
    }
    expect(list.map(({ title }) => title).slice(0, 3)).toEqual([
      '/settings/59',
      '/app/chat/5',
      '/app/chat/21',
    ])
  })

  it.each([
    ['/app/chat?topicId=7', { type: 'topic', topicId: '7' }],
    ['/app/agents?sessionId=8', { type: 'session', sessionId: '8' }],
    ['/settings', { type: 'route', url: '/settings' }],
    ['/app/chat', undefined],
    ['/app/launchpad', undefined],
    ['/elsewhere', undefined],
  ])('come from a tab with %s', (url, expected) => {
    const tab: TabRecord = { id: 't', type: 'route', url, title: 'Title •', lastAccessTime: 5 }
    const entry = createRecentEntryFromTab(tab)
    if (expected) expect(entry).toMatchObject({ ...expected, title: 'Title' })
    else expect(entry).toBeUndefined()
  })
})

it('remembers each place by its own name, also while the tab goes on to the next', async () => {
  cacheService.setPersist('ui.search.recents', [])
  const { result } = await renderHook(() => [useTabActions()!, useRecordRecents()] as const, {
    wrapper: ({ children }) => <WindowShell tabs={{ includePinnedTabs: false }}>{children}</WindowShell>,
  })
  const [tabs] = result.current
  const names = () => cacheService.getPersist('ui.search.recents').map(({ title }) => title)
  const id = tabs.openTab('/app/chat?topicId=1', { title: 'One' })
  await vi.waitFor(() => expect(names()).toEqual(['One']))
  tabs.updateTab(id, { title: 'Two' })
  tabs.updateTab(id, { url: '/app/chat?topicId=2' })
  await vi.waitFor(() => expect(names()).toEqual(['Two', 'One']))
})

it('looks back a month from the 31st to the end of a short one', () => {
  const from = new Date(getUpdatedAtFromForTimeFilter('month', new Date(2026, 2, 31, 12))!)
  expect([from.getMonth(), from.getDate()]).toEqual([1, 28])
})

function Tabs() {
  const { tabs } = useTabs()
  return <output data-testid="tabs">{tabs.map(({ url }) => url).join(' ')}</output>
}

it('finds while one types, and opens what the arrow keys reach', async () => {
  mainProcess.serve('GET', '/search/entities', () => topics(7))
  mainProcess.serve('GET', '/search/messages', () => ({ query: '', groups: [] }))
  mainProcess.serve('GET', '/topics/kept', () => ({ name: 'New name' }))
  const visited = (topicId: string) =>
    ({ type: 'topic', topicId, title: topicId, lastAccessTime: 1 }) as const
  cacheService.setPersist('ui.search.recents', [visited('gone'), visited('kept')])
  const onClose = vi.fn()
  await renderUi(
    <WindowShell tabs={{ includePinnedTabs: false }}>
      <div className="flex h-[500px]">
        <GlobalSearchPanel onClose={onClose} />
      </div>
      <Tabs />
    </WindowShell>,
  )
  // A deleted conversation leaves, a renamed one has its new name.
  const option = (name: string | RegExp) => page.getByRole('option', { name })
  await expect.element(option('New name')).toBeVisible()
  await expect.element(option('gone')).not.toBeInTheDocument()

  await page.getByRole('combobox').fill('read(')
  await expect.element(option(/Reading 0/)).toHaveAttribute('aria-selected', 'true')
  await userEvent.keyboard('{ArrowUp}{Enter}')
  await expect.element(option(/Reading 5/)).toHaveAttribute('aria-selected', 'true')
  await userEvent.keyboard('{ArrowDown}{Enter}')
  await vi.waitFor(() => expect(onClose).toHaveBeenCalledOnce())
  await expect.poll(() => page.getByTestId('tabs').element().textContent).toContain('topicId=6')
})

it('says that names could not be searched, instead of finding nothing', async () => {
  mainProcess.serve('GET', '/search/entities', () => {
    throw new Error('locked')
  })
  mainProcess.serve('GET', '/search/messages', () => ({ query: '', groups: [] }))
  await renderUi(
    <WindowShell tabs={{ includePinnedTabs: false }}>
      <GlobalSearchPanel onClose={vi.fn()} />
    </WindowShell>,
  )
  await page.getByRole('combobox').fill('reading')
  await expect.element(page.getByRole('button', { name: 'Retry' })).toBeVisible()
})
