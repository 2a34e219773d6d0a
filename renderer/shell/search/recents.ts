import type { SearchRecent, TabRecord } from '@shared/data/cache'

import { conversationRoutes } from '../navigation/conversationRoute'
import { UNSAVED_MARK } from '../navigation/useTabSelfVisuals'
import { findPage, pathOf } from '../tabs/pages'

const MAX_RECENTS = 20

/** They say too little to come back to: empty starting places. */
const LEGACY_ROUTE_PATHS: readonly string[] = ['/', '/app', '/home', '/app/launchpad']
/** Their conversations are remembered one by one. */
const COARSE_ENTITY_ROUTE_PATHS: readonly string[] = ['/app/chat', '/app/agents']
const INTERNAL_ROUTE_PREFIXES = ['/app/', '/settings/']

export function getGlobalSearchRecentEntryId(entry: SearchRecent): string {
  if (entry.type === 'topic') return `topic:${entry.topicId}`
  return entry.type === 'session' ? `session:${entry.sessionId}` : `route:${entry.url}`
}

export function areGlobalSearchRecentEntriesEqual(a: SearchRecent, b: SearchRecent): boolean {
  if (a.type !== b.type || a.title !== b.title || a.lastAccessTime !== b.lastAccessTime) return false
  const iconOf = (entry: SearchRecent) => (entry.type === 'route' ? entry.icon : undefined)
  return getGlobalSearchRecentEntryId(a) === getGlobalSearchRecentEntryId(b) && iconOf(a) === iconOf(b)
}

const isLegacyRouteRecentEntry = (entry: SearchRecent): boolean =>
  entry.type === 'route' && !isRecentPath(pathOf(entry.url))

const isRecentPath = (path: string): boolean =>
  !LEGACY_ROUTE_PATHS.includes(path) &&
  !COARSE_ENTITY_ROUTE_PATHS.includes(path) &&
  INTERNAL_ROUTE_PREFIXES.some((prefix) => path === prefix.slice(0, -1) || path.startsWith(prefix))

/** The same list when there is nothing to clean. */
export function sanitizeGlobalSearchRecentEntries(entries: readonly SearchRecent[]): readonly SearchRecent[] {
  const seen = new Set<string>()
  const kept = entries.filter((entry) => {
    const id = getGlobalSearchRecentEntryId(entry)
    const isKept = !isLegacyRouteRecentEntry(entry) && !seen.has(id)
    seen.add(id)
    return isKept
  })
  return kept.length === entries.length ? entries : kept
}

/** Of each page that there is only once, all addresses are one place: else its parts would soon fill the list. */
function placeOf(entry: SearchRecent): string {
  const page = entry.type === 'route' ? findPage(entry.url) : undefined
  if (entry.type !== 'route' || !page) return getGlobalSearchRecentEntryId(entry)
  return page.isRepeatable ? `${pathOf(entry.url)} ${entry.title}` : page.path
}

/** Puts a visited place first. An unchanged list stays the same one. */
export function upsertGlobalSearchRecentEntry(
  entries: readonly SearchRecent[],
  entry: SearchRecent,
): readonly SearchRecent[] {
  const cleaned = sanitizeGlobalSearchRecentEntries(entries)
  if (isLegacyRouteRecentEntry(entry)) return cleaned
  const place = placeOf(entry)
  const others = cleaned.filter((other) => placeOf(other) !== place)
  const next = [entry, ...others]
    .toSorted((a, b) => b.lastAccessTime - a.lastAccessTime)
    .slice(0, MAX_RECENTS)
  const isSame =
    next.length === cleaned.length &&
    next.every((candidate, index) => areGlobalSearchRecentEntriesEqual(candidate, cleaned[index]!))
  return isSame ? cleaned : next
}

export function createRecentRouteEntryFromTab(
  { type, url, title, icon, lastAccessTime: ownTime }: TabRecord,
  lastAccessTime = ownTime,
): SearchRecent | undefined {
  if (type !== 'route' || !lastAccessTime || !isRecentPath(pathOf(url))) return undefined
  return { type: 'route', url, title, ...(icon && { icon }), lastAccessTime }
}

/** A tab that shows a conversation stands for that, any other one for its page. */
export function createRecentEntryFromTab(tab: TabRecord): SearchRecent | undefined {
  const { type, url, lastAccessTime } = tab
  if (type !== 'route' || !lastAccessTime) return undefined
  const title = tab.title.endsWith(UNSAVED_MARK) ? tab.title.slice(0, -UNSAVED_MARK.length) : tab.title
  const topicId = conversationRoutes.assistants.keyFromUrl(url)
  if (topicId) return { type: 'topic', topicId, title, lastAccessTime }
  const sessionId = conversationRoutes.agents.keyFromUrl(url)
  if (sessionId) return { type: 'session', sessionId, title, lastAccessTime }
  return createRecentRouteEntryFromTab({ ...tab, title })
}

/** Not those whose page this version doesn't have, and of each page that there is only once only the latest place. */
export function getDisplayGlobalSearchRecentEntries(entries: readonly SearchRecent[]): SearchRecent[] {
  const shown = new Set<string>()
  return sanitizeGlobalSearchRecentEntries(entries).filter((entry) => {
    if (entry.type === 'session') return findPage('/app/agents') !== undefined
    if (entry.type === 'topic') return true
    const place = placeOf(entry)
    if (!findPage(entry.url) || shown.has(place)) return false
    shown.add(place)
    return true
  })
}
