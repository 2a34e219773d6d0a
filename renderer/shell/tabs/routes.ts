import type { TabRecord } from '@shared/data/cache'

import i18n from '@renderer/i18n'

import { findPage, listPages, pathOf } from './pages'

/** Asks for one conversation alone. */
const MESSAGE_VIEW = 'message'

/** What a tab is called as long as its page doesn't say. */
export function getDefaultRouteTitle(url: string): string {
  const page = findPage(url)
  const path = pathOf(url)
  return page ? i18n.t(page.titleKey) : (path.split('/').findLast(Boolean) ?? path)
}

/** The title of a new tab, until its page says more. */
export const getDefaultTitle = (url: string): Pick<TabRecord, 'title' | 'titleKey'> => ({
  title: getDefaultRouteTitle(url),
  titleKey: findPage(url)?.titleKey,
})

/** The bare address of a page. */
export function isTopLevelRoute(url: string): boolean {
  const { search, hash, pathname } = new URL(url, 'http://page')
  return !search && !hash && listPages().some(({ path }) => path === pathname)
}

/** The page names its tabs itself, by what they show. */
export const isPageTitledRoute = (url: string): boolean => findPage(url)?.isPageTitled === true

export type RouteSearch = Readonly<Record<string, unknown>>

const text = (value: unknown) => (typeof value === 'string' ? value : undefined)
const only = <Value extends string>(value: unknown, wanted: Value) => (value === wanted ? wanted : undefined)

export const parseChatRouteSearch = ({ topicId, view }: RouteSearch) => ({
  topicId: text(topicId),
  view: only(view, MESSAGE_VIEW),
})

export const parseAgentRouteSearch = ({ sessionId, intent, view }: RouteSearch) => ({
  sessionId: text(sessionId),
  intent: only(intent, 'feedback'),
  view: only(view, MESSAGE_VIEW),
})
