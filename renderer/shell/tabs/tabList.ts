import type { TabRecord } from '@shared/data/cache'

import { uuid } from '@renderer/components/kit'
import i18n from '@renderer/i18n'

import { findPage, pathOf } from './pages'
import { getDefaultTitle, isPageTitledRoute, isTopLevelRoute } from './routes'

/** The tabs of one window. Pinned ones stand first, in a list of their own. */
export interface TabList {
  pinnedTabs: readonly TabRecord[]
  normalTabs: readonly TabRecord[]
  /** Empty while there is none. */
  activeTabId: string
}

export const HOME_TAB_ID = 'home'
export const LAUNCHPAD_ROUTE_PATH = '/app/launchpad'

export const allTabs = ({ pinnedTabs, normalTabs }: TabList): TabRecord[] => [...pinnedTabs, ...normalTabs]

// ---- one tab --------------------------------------------------------------------------------------------

/** Changes one tab; a field given as undefined is cleared. */
export function updateTab(list: TabList, id: string, patch: Partial<TabRecord>): TabList {
  const update = (tabs: readonly TabRecord[]) =>
    tabs.some((tab) => tab.id === id) ? tabs.map((tab) => (tab.id === id ? { ...tab, ...patch } : tab)) : tabs
  return { ...list, pinnedTabs: update(list.pinnedTabs), normalTabs: update(list.normalTabs) }
}

/** Shows a tab and wakes it. */
export function activateTab(list: TabList, id: string): TabList {
  if (!allTabs(list).some((tab) => tab.id === id)) return list
  return { ...updateTab(list, id, { isDormant: false, lastAccessTime: Date.now() }), activeTabId: id }
}

export interface OpenTabOptions extends Partial<
  Pick<TabRecord, 'id' | 'title' | 'icon' | 'type' | 'isPinned'>
> {
  /** Never use a tab that is there, unless it has the given id. */
  forceNew?: boolean
}

/** Shows an address in a tab that has it, or in a new one; answers the id, too. */
export function openTab(list: TabList, url: string, options: OpenTabOptions = {}): [TabList, id: string] {
  const { forceNew = false, id, title, icon, type = 'route', isPinned } = options
  const tabs = allTabs(list)
  const same = id === undefined ? undefined : tabs.find((tab) => tab.id === id)
  const existing = same ?? (forceNew ? undefined : findTabFor(tabs, url, type))
  if (existing) {
    const patch = {
      ...(existing.url !== url && movedTo(url)),
      ...(title !== undefined && { title, titleKey: undefined }),
      ...(icon !== undefined && { icon }),
    }
    return [activateTab(updateTab(list, existing.id, patch), existing.id), existing.id]
  }
  const name = title === undefined ? getDefaultTitle(url) : { title }
  const tab: TabRecord = { id: id ?? uuid(), type, url, ...name, icon }
  const key = isPinned ? 'pinnedTabs' : 'normalTabs'
  const longer = { ...list, [key]: [...list[key], isPinned ? { ...tab, isPinned } : tab] }
  return [activateTab(longer, tab.id), tab.id]
}

/** What changes in a tab that goes to another address. */
export const movedTo = (url: string): Partial<TabRecord> =>
  isPageTitledRoute(url) ? { url } : { url, ...getDefaultTitle(url), icon: undefined, metadata: undefined }

/** One with the same address, or the only one that its page may have. */
function findTabFor(tabs: TabRecord[], url: string, type: TabRecord['type']): TabRecord | undefined {
  const same = tabs.find((tab) => tab.type === type && tab.url === url)
  const page = type === 'route' ? findPage(url) : undefined
  if (same || !page || page.isRepeatable) return same
  return tabs.find((tab) => tab.type === 'route' && findPage(tab.url) === page)
}

// ---- closing --------------------------------------------------------------------------------------------

/** The neighbour to the right follows the active tab, else the one to the left. Never leaves a window empty. */
export function closeTabs(list: TabList, ids: readonly string[], activateId?: string): TabList {
  const tabs = allTabs(list)
  const isClosing = ({ id }: TabRecord) => ids.includes(id)
  const rest = tabs.filter((tab) => !isClosing(tab))
  if (rest.length === tabs.length) return list
  if (rest.length === 0) {
    return openTab({ pinnedTabs: [], normalTabs: [], activeTabId: '' }, LAUNCHPAD_ROUTE_PATH)[0]
  }
  const shorter = {
    ...list,
    pinnedTabs: list.pinnedTabs.filter((tab) => !isClosing(tab)),
    normalTabs: list.normalTabs.filter((tab) => !isClosing(tab)),
  }
  const place = tabs.findIndex(({ id }) => id === list.activeTabId)
  if (place < 0 || !isClosing(tabs[place]!)) return shorter
  const next =
    rest.find(({ id }) => id === activateId) ??
    tabs.slice(place + 1).find((tab) => !isClosing(tab)) ??
    tabs.slice(0, place).findLast((tab) => !isClosing(tab))
  return activateTab(shorter, next!.id)
}

// ---- putting in order -----------------------------------------------------------------------------------

/** Moves a tab to the end of the pinned ones, or back to the front of the others. */
export function setTabPinned(list: TabList, id: string, isPinned: boolean): TabList {
  const tab = allTabs(list).find((other) => other.id === id)
  if (!tab || Boolean(tab.isPinned) === isPinned) return list
  const without = (tabs: readonly TabRecord[]) => tabs.filter((other) => other !== tab)
  const moved = { ...tab, isPinned }
  return isPinned
    ? { ...list, pinnedTabs: [...list.pinnedTabs, moved], normalTabs: without(list.normalTabs) }
    : { ...list, pinnedTabs: without(list.pinnedTabs), normalTabs: [moved, ...list.normalTabs] }
}

/** Moves a tab to a place in the list that holds it. */
export function moveTab(list: TabList, id: string, to: number): TabList {
  const move = (tabs: readonly TabRecord[]) => {
    const tab = tabs.find((other) => other.id === id)
    return tab ? tabs.filter((other) => other !== tab).toSpliced(to, 0, tab) : tabs
  }
  return { ...list, pinnedTabs: move(list.pinnedTabs), normalTabs: move(list.normalTabs) }
}

// ---- at the start ---------------------------------------------------------------------------------------

interface StoredSession {
  /** False: a window of its own for one tab, which remembers nothing. */
  includePinnedTabs: boolean
  initialDefaultTab: TabRecord | null
  pinnedTabs: readonly TabRecord[]
  persistedNormalTabs: readonly TabRecord[]
  persistedActiveTabId: string
}

export function computeInitialSession({
  includePinnedTabs,
  initialDefaultTab,
  pinnedTabs,
  persistedNormalTabs,
  persistedActiveTabId,
}: StoredSession): TabList {
  const fresh = initialDefaultTab ? [initialDefaultTab] : []
  if (!includePinnedTabs) {
    return { pinnedTabs: [], normalTabs: fresh, activeTabId: initialDefaultTab?.id ?? '' }
  }
  const isNamed = ({ id }: TabRecord) => id === persistedActiveTabId
  const normalTabs = persistedNormalTabs.length > 0 ? persistedNormalTabs : fresh
  const active =
    pinnedTabs.find(isNamed) ??
    persistedNormalTabs.find(isNamed) ??
    normalTabs[0] ??
    pinnedTabs[0] ??
    initialDefaultTab
  const activeTabId = active?.id ?? ''
  // The others wake when they are pressed: a start with many tabs is as quick as with one.
  const restore = (tabs: readonly TabRecord[]) =>
    tabs.map((tab) => ({ ...withLocalizedRouteTitle(tab), isDormant: tab.id !== activeTabId }))
  return { pinnedTabs: restore(pinnedTabs), normalTabs: restore(normalTabs), activeTabId }
}

const CODE_ROUTE_PATH = '/app/code'
/** Pages of earlier versions. */
const LEGACY_LIBRARY_ROUTE_PATH = '/app/library'
const LEGACY_OPENCLAW_ROUTE_PATH = '/app/openclaw'

/** Leads pinned tabs of earlier versions to the pages of today. */
export function migratePinnedTabs(pinned: readonly TabRecord[]): { tabs: TabRecord[]; changed: boolean } {
  let hasCodePin = pinned.some(({ url }) => pathOf(url) === CODE_ROUTE_PATH)
  const tabs = pinned.flatMap((tab) => {
    const path = pathOf(tab.url)
    if (path === LEGACY_LIBRARY_ROUTE_PATH) return []
    if (path !== LEGACY_OPENCLAW_ROUTE_PATH) return [tab]
    if (hasCodePin) return []
    hasCodePin = true
    return [{ ...tab, url: CODE_ROUTE_PATH, ...getDefaultTitle(CODE_ROUTE_PATH) }]
  })
  return { tabs, changed: tabs.length !== pinned.length || tabs.some((tab, index) => tab !== pinned[index]) }
}

/** What is no name follows the language. */
export function translateTitles(list: TabList): TabList {
  const translate = (tabs: readonly TabRecord[]) => tabs.map(withLocalizedRouteTitle)
  return { ...list, pinnedTabs: translate(list.pinnedTabs), normalTabs: translate(list.normalTabs) }
}

export function withLocalizedRouteTitle(tab: TabRecord): TabRecord {
  if (tab.type !== 'route') return tab
  if (tab.titleKey) return { ...tab, title: i18n.t(tab.titleKey) }
  const isOwn = isPageTitledRoute(tab.url)
    ? !tab.title
    : isTopLevelRoute(tab.url) || pathOf(tab.url).startsWith('/settings/')
  return isOwn ? { ...tab, ...getDefaultTitle(tab.url) } : tab
}
