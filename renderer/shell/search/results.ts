import type { SearchRecent } from '@shared/data/cache'
import type { EntitySearchResult, SearchedEntity } from '@shared/data/search'

import { getDisplayGlobalSearchRecentEntries, getGlobalSearchRecentEntryId } from './recents'
import type {
  EntityFilter,
  EntityResult,
  GlobalSearchPanelGroup,
  GlobalSearchPanelItem,
  MessageSearchGroup,
  MessageSearchResult,
  PanelItemOf,
} from './types'

const COLLAPSED_RESULTS = 5
const PREVIEWED_MESSAGES = 5
const COLLAPSED_MESSAGES = 3

const conversationIdOf = (result: MessageSearchResult): string =>
  result.sourceType === 'topic' ? result.topicId : result.sessionId

export const getMessageResultParentId = (result: MessageSearchResult): string =>
  `${result.sourceType}:${conversationIdOf(result)}`

const FILTER_OF: Record<SearchedEntity, EntityFilter> = {
  topic: 'topic',
  session: 'session',
  assistant: 'assistant',
  agent: 'agent',
  'knowledge-base': 'knowledge',
}

const toRecentItem = (recent: SearchRecent): GlobalSearchPanelItem => ({
  kind: 'recent',
  id: getGlobalSearchRecentEntryId(recent),
  recent,
})

/** The groups of the first view, in the order in which they are read. */
export function buildGlobalSearchGroups({
  query,
  filter,
  recentItems,
  response,
  messageItems = [],
  pages = [],
  expandedGroupIds = new Set(),
}: {
  query: string
  filter: EntityFilter
  recentItems: readonly SearchRecent[]
  response: EntitySearchResult | undefined
  messageItems?: readonly MessageSearchResult[]
  /** Those that are called so. */
  pages?: readonly SearchRecent[]
  expandedGroupIds?: ReadonlySet<string>
}): GlobalSearchPanelGroup[] {
  if (!query.trim()) {
    const items = getDisplayGlobalSearchRecentEntries(recentItems).map(toRecentItem)
    return items.length ? [{ id: 'recent', items }] : []
  }

  const resultsOf = (type: SearchedEntity): GlobalSearchPanelItem[] => {
    if (filter !== 'all' && filter !== FILTER_OF[type]) return []
    const results = (response?.groups.find((group) => group.type === type)?.items ?? []) as EntityResult[]
    return results.map((result) => ({ kind: 'result', id: `${result.type}:${result.id}`, result }))
  }
  const conversations = (type: 'topic' | 'session'): GlobalSearchPanelGroup => {
    const items = resultsOf(type)
    const total = items.length
    const isCollapsed = filter === 'all' && !expandedGroupIds.has(type) && total > COLLAPSED_RESULTS
    if (!isCollapsed) return { id: type, items, total }
    const remainingCount = total - COLLAPSED_RESULTS
    const footer = { kind: 'expand-results', groupId: type, remainingCount } as const
    return { id: type, items: items.slice(0, COLLAPSED_RESULTS), total, footer }
  }
  const messages: GlobalSearchPanelGroup = {
    id: 'message',
    items: filter === 'all' ? buildGlobalMessagePreviewItems(messageItems) : [],
    total: messageItems.length,
    footer: { kind: 'open-message-search' },
  }
  const others = (['assistant', 'agent', 'knowledge-base'] as const).map((id) => ({
    id,
    items: resultsOf(id),
  }))
  const places = { id: 'page' as const, items: filter === 'all' ? pages.map(toRecentItem) : [] }
  return [conversations('topic'), conversations('session'), messages, ...others, places].filter(
    ({ items }) => items.length,
  )
}

/** A few messages, under the names of their conversations. */
export function buildGlobalMessagePreviewItems(
  items: readonly MessageSearchResult[],
): GlobalSearchPanelItem[] {
  const totals = Map.groupBy(items, getMessageResultParentId)
  const shown = items.slice(0, PREVIEWED_MESSAGES)
  const expandedParentIds = new Set(shown.map(getMessageResultParentId))
  return buildGlobalMessageSearchGroups({ items: shown, expandedParentIds }).flatMap((group) => {
    const total = totals.get(group.id)!.length
    const messages = group.items
      .filter((item) => item.kind === 'message')
      .map((item) => ({ ...item, id: `message-preview:${item.id}` }))
    return [
      { kind: 'message-parent' as const, id: `message-parent:${group.id}`, group: { ...group, total } },
      ...messages,
    ]
  })
}

/** What was found, by conversation; each begins with its oldest message. */
export function buildGlobalMessageSearchGroups({
  items,
  expandedParentIds = new Set(),
}: {
  items: readonly MessageSearchResult[]
  expandedParentIds?: ReadonlySet<string>
}): MessageSearchGroup[] {
  return [...Map.groupBy(items, getMessageResultParentId)].map(([id, results]) => {
    const [first] = results as [MessageSearchResult]
    const ordered = results.toSorted(compareAge)
    const shown = expandedParentIds.has(id) ? ordered : ordered.slice(0, COLLAPSED_MESSAGES)
    const remainingCount = ordered.length - shown.length
    const messages = shown.map((result): PanelItemOf<'message'> => ({
      kind: 'message',
      id: `${id}:${result.messageId}`,
      parentId: id,
      result,
    }))
    const more: PanelItemOf<'more'> = { kind: 'more', id: `${id}:more`, parentId: id, remainingCount }
    return {
      id,
      sourceType: first.sourceType,
      title: first.sourceType === 'topic' ? first.topicName : first.sessionName,
      total: ordered.length,
      items: remainingCount ? [...messages, more] : messages,
    }
  })
}

function compareAge(a: MessageSearchResult, b: MessageSearchResult): number {
  const timeOf = ({ createdAt }: MessageSearchResult) => Date.parse(createdAt) || 0
  return timeOf(a) - timeOf(b) || Number(a.messageId > b.messageId) - Number(a.messageId < b.messageId)
}

const ROLES: readonly string[] = ['assistant', 'system', 'tool']

export const getMessageRoleLabelKey = (role: string): string =>
  `globalSearch.messageSearch.roles.${ROLES.includes(role) ? role : 'user'}`
