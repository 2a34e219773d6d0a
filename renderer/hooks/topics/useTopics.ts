import type { Topic } from '@shared/data/topic'
import { useEffect } from 'react'

import { useInfiniteFlatItems, useInfiniteQuery, useInvalidateCache, useQuery } from '../dataApi'
import { useIpcOn } from '../useIpcOn'

const DEFAULT_TOPIC_PAGE_SIZE = 50
const LOAD_ALL_TOPIC_PAGE_SIZE = 200
const EMPTY_TOPICS: readonly Topic[] = Object.freeze([])

interface TopicsOptions {
  /** Text to search for. */
  q?: string
  /** Loads one page after the other, until all topics are there. */
  loadAll?: boolean
  pageSize?: number
  enabled?: boolean
}

/** The topics, pinned ones first, then in the user's order. */
export function useTopics({ q, loadAll = false, pageSize, enabled = true }: TopicsOptions = {}) {
  const list = useInfiniteQuery('/topics', {
    query: { q: q?.trim() || undefined },
    limit: pageSize ?? (loadAll ? LOAD_ALL_TOPIC_PAGE_SIZE : DEFAULT_TOPIC_PAGE_SIZE),
    enabled,
    // While all pages are being loaded, the first one needn't be fetched again with each.
    fetchOptions: { revalidateFirstPage: !loadAll },
  })
  const { pages, hasNext, loadNext, isLoading, isRefreshing, error, refresh, mutate } = list
  const topics = useInfiniteFlatItems(pages)

  const isGrowing = loadAll && hasNext
  useEffect(() => {
    if (isGrowing && !isRefreshing && !error) void loadNext()
  }, [isGrowing, isRefreshing, error, loadNext])

  return {
    topics: topics.length ? topics : EMPTY_TOPICS,
    pages,
    hasNext,
    loadNext,
    isLoading,
    isLoadingAll: isLoading || isGrowing,
    isFullyLoaded: !loadAll || (!isLoading && !hasNext),
    isRefreshing,
    error,
    refetch: refresh,
    mutate,
  }
}

export function useTopicById(topicId: string | null | undefined) {
  const { data, isLoading, error, refetch, mutate } = useQuery('/topics/:topicId', {
    params: { topicId: topicId ?? '' },
    enabled: Boolean(topicId),
    fetchOptions: { keepPreviousData: false },
  })
  return { topic: data, isLoading, error, refetch, mutate }
}

/** Refreshes topics that the main process has renamed. */
export function useTopicAutoRenameSync(): void {
  const invalidate = useInvalidateCache()
  useIpcOn('ai.topic.auto_renamed', ({ topicId }) => void invalidate(['/topics', `/topics/${topicId}`]))
}
