import { useCallback, useEffect, useMemo, useState, useSyncExternalStore } from 'react'

import { usePreference } from '@renderer/hooks/usePreference'
import type { UiMessage } from '@renderer/services/messages/messageListItem'

import { buildSiblingsMap, projectBranchMessagesToUI, type ProjectionCache } from './messageTree'
import { getTopicBranch } from './TopicBranch'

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
  const pageSize = navigationMode === 'anchor' ? ANCHOR_RAIL_PAGE_SIZE : undefined
  const branch = useMemo(() => getTopicBranch(topicId, pageSize), [topicId, pageSize])
  const { items, hasOlder, activeNodeId, isCurrent, error } = useSyncExternalStore(
    branch.subscribe,
    branch.getView,
  )
  useEffect(() => {
    if (enabled && fetchOnMount && !branch.view.isCurrent) void branch.refresh()
  }, [branch, enabled, fetchOnMount])

  const [cache] = useState<ProjectionCache>(() => new WeakMap())
  const uiMessages = useMemo(() => projectBranchMessagesToUI(items, cache), [items, cache])
  const siblingsMap = useMemo(() => buildSiblingsMap(items), [items])
  const refresh = useCallback(async (): Promise<UiMessage[]> => {
    if (!enabled) return []
    await branch.refresh()
    return projectBranchMessagesToUI(branch.view.items, cache)
  }, [enabled, branch, cache])

  return {
    uiMessages,
    siblingsMap,
    isLoading: enabled && fetchOnMount && !isCurrent && !error && items.length === 0,
    error,
    refresh,
    activeNodeId,
    loadOlder: branch.loadOlder,
    /** Reads back to a message, and answers whether it is there. */
    loadUntil: branch.loadUntil,
    hasOlder,
    change: branch.change,
  }
}
