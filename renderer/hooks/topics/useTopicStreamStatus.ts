import type { StreamAnchor, StreamStatus } from '@shared/data/cache'
import { useCallback, useEffect, useEffectEvent, useRef } from 'react'

import { cacheService } from '@renderer/services/cache/CacheService'
import { classifyTurn } from '@renderer/services/turnState'

import { useSharedCacheSelector, useSharedCacheValue } from '../useCache'

const NO_ANCHORS: readonly StreamAnchor[] = Object.freeze([])

const statusKey = (topicId: string) => `topic.stream.statuses.${topicId}` as const
const lastSeenKey = (topicId: string) => `topic.stream.last_seen_completion.${topicId}` as const

/** How the latest turn of a topic is doing, the same in every window. */
export function useTopicStreamStatus(topicId: string) {
  const record = useSharedCacheValue(statusKey(topicId))
  const lastSeen = useSharedCacheValue(lastSeenKey(topicId))
  /** Once the user has seen the answer, no window points to it any more. */
  const markSeen = useCallback(() => {
    const completedAt = cacheService.getShared(statusKey(topicId))?.lastCompletedAt
    if (completedAt !== undefined) cacheService.setShared(lastSeenKey(topicId), completedAt)
  }, [topicId])
  return {
    status: record?.status,
    activeExecutions: record?.activeExecutions ?? NO_ANCHORS,
    awaitingApprovalAnchors: record?.awaitingApprovalAnchors ?? NO_ANCHORS,
    isPending: classifyTurn(record?.status).isStreamLive,
    /** Done, and not yet seen. */
    isFulfilled: record?.status === 'done' && record.lastCompletedAt !== lastSeen,
    markSeen,
  }
}

/**
 * What one view among hundreds wants to know of the turn, as a plain value: each turn writes its record several times,
 * and the view is drawn again only when its own answer changes.
 */
export function useTopicStreamSlice<Slice extends string | boolean | undefined>(
  topicId: string,
  select: (record: StreamStatus | undefined) => Slice,
): Slice {
  return useSharedCacheSelector([statusKey(topicId)], ([record]) => select(record))
}

/**
 * Reads the stored messages again when a live turn stops to ask for consent, also while the component was hidden; not
 * when another topic took the place of a live one.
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
