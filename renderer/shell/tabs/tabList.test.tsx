import '@renderer/components/kit/testing'
import '@renderer/services/testing'

import type { TabRecord } from '@shared/data/cache'
import { beforeAll, describe, expect, it } from 'vitest'

import { definePages, type PageRow } from './pages'
import { getDefaultRouteTitle, isPageTitledRoute, isTopLevelRoute, parseChatRouteSearch } from './routes'
import {
  activateTab,
  allTabs,
  closeTabs,
  computeInitialSession,
  migratePinnedTabs,
  openTab,
  setTabPinned,
  type TabList,
  translateTitles,
} from './tabList'

beforeAll(() => {
  const row = (path: string, more: Partial<PageRow> = {}) => ({ path, titleKey: path, ...more }) as PageRow
  definePages([
    row('/app/chat', { isRepeatable: true, isPageTitled: true }),
    row('/app/launchpad', { isRepeatable: true }),
    row('/app/code'),
    row('/settings'),
  ])
})

const tab = (id: string, more: Partial<TabRecord> = {}): TabRecord => ({
  id,
  type: 'route',
  url: `/app/chat?topicId=${id}`,
  title: id,
  ...more,
})
const list = (ids: string, activeTabId: string, pinned = ''): TabList => ({
  pinnedTabs: pinned.split('').map((id) => tab(id, { isPinned: true })),
  normalTabs: ids.split('').map((id) => tab(id)),
  activeTabId,
})
const ids = (tabs: readonly TabRecord[]) => tabs.map(({ id }) => id).join('')

describe('closing tabs', () => {
  it.each([
    ['the right neighbour follows', 'abc', 'b', ['b'], undefined, 'c'],
    ['the last one leaves it to its left', 'abc', 'c', ['c'], undefined, 'b'],
    ['neighbours that go too are passed over', 'abcde', 'c', ['b', 'c', 'd'], undefined, 'e'],
    ['a wish is heard', 'abc', 'b', ['b'], 'a', 'a'],
    ['a wish for a tab that goes is not', 'abc', 'b', ['a', 'b'], 'a', 'c'],
    ['others leave the active one alone', 'abc', 'b', ['a'], 'c', 'b'],
  ])('%s', (_, all, active, gone, wish, next) => {
    expect(closeTabs(list(all, active), gone, wish).activeTabId).toBe(next)
  })

  it('ends with the launchpad, and wakes who follows', () => {
    const empty = closeTabs(list('a', 'a', 'p'), ['a', 'p'])
    expect([empty.pinnedTabs, empty.normalTabs.map(({ url }) => url)]).toEqual([[], ['/app/launchpad']])
    expect(empty.activeTabId).toBe(empty.normalTabs[0]!.id)

    const sleeping = { ...list('', 'a'), normalTabs: [tab('a'), tab('b', { isDormant: true })] }
    expect(closeTabs(sleeping, ['a']).normalTabs).toMatchObject([{ id: 'b', isDormant: false }])
    const unknown = list('a', 'a')
    expect(closeTabs(unknown, ['x'])).toBe(unknown)
  })
})

describe('opening an address', () => {
  it('uses the tab that has it, or the only one that its page may have', () => {
    const start = list('ab', 'a')
    expect(openTab(start, '/app/chat?topicId=b')).toMatchObject([{ activeTabId: 'b' }, 'b'])
    const [two, settings] = openTab(start, '/settings/provider')
    const [same, id] = openTab(two, '/settings/system', { title: 'Settings' })
    expect([id, same.normalTabs.length]).toEqual([settings, 3])
    expect(same.normalTabs[2]).toMatchObject({ url: '/settings/system', title: 'Settings' })
    expect(openTab(start, '/app/chat?topicId=b', { forceNew: true })[0].normalTabs).toHaveLength(3)
  })

  it('never makes two tabs with one id', () => {
    const [back] = openTab(list('a', 'a', 'b'), '/app/chat?topicId=new', { id: 'b', forceNew: true })
    expect([ids(allTabs(back)), back.activeTabId]).toEqual(['ba', 'b'])
    expect(back.pinnedTabs[0]!.url).toBe('/app/chat?topicId=new')
  })
})

it('pins at the end and unpins to the front', () => {
  const pinned = setTabPinned(list('abc', 'a', 'p'), 'b', true)
  expect([ids(pinned.pinnedTabs), ids(pinned.normalTabs)]).toEqual(['pb', 'ac'])
  const back = setTabPinned(pinned, 'p', false)
  expect([ids(back.pinnedTabs), ids(back.normalTabs)]).toEqual(['b', 'pac'])
})

describe('the session of the last time', () => {
  const restore = (normal: string, active: string, pinned = '') =>
    computeInitialSession({
      includePinnedTabs: true,
      initialDefaultTab: tab('home'),
      pinnedTabs: list('', '', pinned).pinnedTabs,
      persistedNormalTabs: list(normal, '').normalTabs,
      persistedActiveTabId: active,
    })

  it.each([
    ['ab', 'b', '', 'ab', 'b'],
    ['ab', 'gone', 'p', 'ab', 'a'],
    ['', 'p', 'p', 'home', 'p'],
    ['', 'gone', 'p', 'home', 'home'],
  ])('%s with %s active, %s pinned', (normal, active, pinned, shown, next) => {
    const session = restore(normal, active, pinned)
    expect([ids(session.normalTabs), session.activeTabId]).toEqual([shown, next])
    const awake = allTabs(session).filter(({ isDormant }) => !isDormant)
    expect(ids(awake)).toBe(next)
  })

  it('translates titles that are no names', () => {
    const named = tab('a', { title: 'Roses' })
    const others = [
      tab('b', { title: 'Neuer Chat', titleKey: 'chat.conversation.new' }),
      tab('c', { title: 'Einstellungen', url: '/settings' }),
    ]
    const { normalTabs } = translateTitles({ ...list('', 'a'), normalTabs: [named, ...others] })
    expect(normalTabs.map(({ title }) => title)).toEqual(['Roses', 'New chat', '/settings'])
  })

  it('leads pins of old pages to those of today', () => {
    const pin = (url: string) => tab(url, { url, isPinned: true })
    const paths = (...urls: string[]) => migratePinnedTabs(urls.map(pin)).tabs.map(({ url }) => url)
    expect(paths('/app/openclaw', '/app/openclaw', '/app/library')).toEqual(['/app/code'])
    expect(paths('/app/openclaw', '/app/code?x=1')).toEqual(['/app/code?x=1'])
    expect(migratePinnedTabs([pin('/app/code')]).changed).toBe(false)
  })
})

it('tells routes apart', () => {
  expect(isTopLevelRoute('/app/chat')).toBe(true)
  expect(isTopLevelRoute('/app/chat?topicId=1')).toBe(false)
  expect(isPageTitledRoute('/app/chat?topicId=1')).toBe(true)
  expect(getDefaultRouteTitle('/settings/provider')).toBe(getDefaultRouteTitle('/settings'))
  expect(getDefaultRouteTitle('/else/two words')).toBe('two%20words')
  expect(parseChatRouteSearch({ topicId: 5, view: 'all' })).toEqual({ topicId: undefined, view: undefined })
  const unknown = list('a', 'a')
  expect(activateTab(unknown, 'x')).toBe(unknown)
})
