import type { StreamAnchor, StreamStatus } from '@shared/data/cache'
import { useCallback, useEffect, useEffectEvent, useRef } from 'react'

import { cacheService } from '@renderer/services/cache/CacheService'
import { classifyTurn } from '@renderer/services/turnState'

import { useSharedCacheSelector, useSharedCacheValue } from '../useCache'

const NO_ANCHORS: readonly StreamAnchor[] = Object.freeze([])

const statusKey = (topicId: string) => `topic.stream.statuses.${topicId}` as const
const lastSeenKey = (topicId: string) => `topic.stream.last_seen_completion.${topicId}` as const

/** Stream status of the latest turn of a topic, the same in every window. */
export function useTopicStreamStatus(topicId: string) {
  const record = useSharedCacheValue(statusKey(topicId))
  const lastSeen = useSharedCacheValue(lastSeenKey(topicId))
  /** Marks the answer as seen, so that no window highlights it any more. */
  const markSeen = useCallback(() => {
    const completedAt = cacheService.getShared(statusKey(topicId))?.lastCompletedAt
    if (completedAt !== undefined) cacheService.setShared(lastSeenKey(topicId), completedAt)
  }, [topicId])
  return {
    status: record?.status,
    activeExecutions: record?.activeExecutions ?? NO_ANCHORS,
    awaitingApprovalAnchors: record?.awaitingApprovalAnchors ?? NO_ANCHORS,
    isPending: classifyTurn(record?.status).isStreamLive,
    /** Whether the answer is complete, but not yet seen. */
    isFulfilled: record?.status === 'done' && record.lastCompletedAt !== lastSeen,
    markSeen,
  }
}

/**
 * Selects a plain value from the stream status of a topic, for views of which there are hundreds: the status changes
 * several times per turn, but a view rerenders only when its own value does.
 */
export function useTopicStreamSlice<Slice extends string | boolean | undefined>(
  topicId: string,
  select: (record: StreamStatus | undefined) => Slice,
): Slice {
  return useSharedCacheSelector([statusKey(topicId)], ([record]) => select(record))
}

/**
 * Fetches the stored messages again when a running turn stops to ask for approval, also if the component was hidden
 * then. Switching from a running topic to another one doesn't count.
 */
export function useTopicDbRefreshOnAwaitingApproval(topicId: string, refresh: () => Promise<unknown>): void {
  const status = useSharedCacheValue(statusKey(topicId))?.status
  const previous = useRef<{ topicId: string; status?: StreamStatus['status'] }>(undefined)
  const onAsked = useEffectEvent(refresh)
  useEffect(() => {
    const known = previous.current
    previous.current = { topicId, status }
    const wasLive = known?.topicId === topicId && classifyTurn(known.status).isStreamLive
    // The list shows its own failure; the question stays open either way.
    if (wasLive && classifyTurn(status).isAwaitingApproval) onAsked().catch(() => {})
  }, [topicId, status])
}
