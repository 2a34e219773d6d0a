import type { BranchMessage } from '@shared/data/message'
import { useCallback, useMemo, useState } from 'react'

import { useInfiniteFlatItems, useInfiniteQuery } from '@renderer/hooks/dataApi'
import { usePreference } from '@renderer/hooks/usePreference'
import type { UiMessage } from '@renderer/services/messages/messageListItem'

import { buildSiblingsMap, projectBranchMessagesToUI, type ProjectionCache } from './messageTree'

const PAGE_SIZE = 50
/** The rail shows all turns that are loaded, so that it wants many. */
const ANCHOR_RAIL_PAGE_SIZE = 200

interface TopicMessagesOptions {
  enabled?: boolean
  /** False: what was read before will do, as for a topic that was only just made. */
  fetchOnMount?: boolean
}

export type TopicMessages = ReturnType<typeof useTopicMessages>

/** The branch of a topic that the reader is on, from its newest messages back. */
export function useTopicMessages(
  topicId: string,
  { enabled = true, fetchOnMount = enabled }: TopicMessagesOptions = {},
) {
  const [navigationMode] = usePreference('chat.message.navigation_mode')
  const list = useInfiniteQuery('/topics/:topicId/messages', {
    params: { topicId },
    query: { includeSiblings: true },
    limit: navigationMode === 'anchor' ? ANCHOR_RAIL_PAGE_SIZE : PAGE_SIZE,
    enabled,
    fetchOptions: {
      dedupingInterval: 0,
      ...(!fetchOnMount && { revalidateOnMount: false, revalidateIfStale: false }),
    },
  })
  const { pages, hasNext, loadNext, isLoading, isRefreshing, error, mutate, refresh: readAgain } = list
  const items = useInfiniteFlatItems(pages, { reversePages: true })
  const [cache] = useState<ProjectionCache>(() => new WeakMap())
  const uiMessages = useMemo(() => projectBranchMessagesToUI(items, cache), [items, cache])
  const siblingsMap = useMemo(() => buildSiblingsMap(items), [items])

  // Until the pages of another topic have come, the list keeps those of the last one.
  const isOwn = useMemo(() => items.every((item) => belongsTo(item, topicId)), [items, topicId])
  const isReady = useReadiness(topicId, enabled && fetchOnMount, isOwn && !isLoading && !isRefreshing)
  const isStale = enabled && (!isReady || !isOwn)

  const refresh = useCallback(async (): Promise<UiMessage[]> => {
    if (!enabled) return []
    const fresh = (await readAgain()) ?? []
    return projectBranchMessagesToUI(
      fresh.toReversed().flatMap((page) => page.items),
      cache,
    )
  }, [enabled, readAgain, cache])

  return {
    uiMessages,
    siblingsMap,
    isLoading: enabled && (isLoading || isStale),
    isStale,
    error,
    refresh,
    activeNodeId: pages[0]?.activeNodeId ?? null,
    loadOlder: loadNext,
    hasOlder: hasNext,
    mutate,
  }
}

const belongsTo = ({ message, siblingsGroup = [] }: BranchMessage, topicId: string): boolean =>
  message.topicId === topicId && siblingsGroup.every((sibling) => sibling.topicId === topicId)

/** Whether the topic was read once since it is shown. */
function useReadiness(topicId: string, mustWait: boolean, isSettled: boolean): boolean {
  const [known, setKnown] = useState({ topicId, mustWait, isReady: !mustWait })
  const isKnown = known.topicId === topicId && known.mustWait === mustWait
  const isReady = (isKnown && known.isReady) || !mustWait || isSettled
  if (!isKnown || known.isReady !== isReady) setKnown({ topicId, mustWait, isReady })
  return isReady
}
