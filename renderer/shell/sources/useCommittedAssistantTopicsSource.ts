import type { Topic } from '@shared/data/topic'

import { useTopics } from '@renderer/hooks/topics'

import { useCommitted } from './useCommitted'

export interface AssistantTopicsSource {
  topics: readonly Topic[]
  isLoadingAll: boolean
  isFullyLoaded: boolean
  isRefreshing: boolean
  error: Error | undefined
  refreshError: Error | undefined
  refetch: () => Promise<unknown>
}

const NONE: readonly Topic[] = []

/** All topics, for the lists of the window. */
export function useCommittedAssistantTopicsSource(enabled: boolean): AssistantTopicsSource {
  const { pages, topics, isFullyLoaded, isRefreshing, isLoadingAll, error, refetch } = useTopics({
    loadAll: true,
    enabled,
  })
  const raw = { enabled, isFullyLoaded, isRefreshing, error }
  const { committed, isColdLoading, isBackgroundRefreshing, ...errors } = useCommitted({ pages, topics }, raw)
  return {
    topics: committed?.topics ?? (enabled ? topics : NONE),
    isLoadingAll: isColdLoading && isLoadingAll,
    isFullyLoaded: committed !== undefined,
    isRefreshing: isBackgroundRefreshing,
    ...errors,
    refetch,
  }
}
