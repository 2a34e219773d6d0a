import type { AgentSession } from '@shared/data/agent'
import type { Anchor } from '@shared/data/api/order'
import { useEffect, useMemo } from 'react'

import { useInfiniteFlatItems, useInfiniteQuery, useMutation, useQuery } from '@renderer/hooks/dataApi'
import { usePins } from '@renderer/hooks/pins'

const PAGE_SIZE = 200
const refresh = ['/agent-sessions', '/pins']

/** All agent sessions with their pins, read page by page while it is enabled. */
export function useAgentSessionsSource(enabled: boolean) {
  const list = useInfiniteQuery('/agent-sessions', {
    limit: PAGE_SIZE,
    enabled,
    fetchOptions: { revalidateFirstPage: false },
  })
  const { pages, hasNext, loadNext, isLoading, isRefreshing, error } = list
  const sessions = useInfiniteFlatItems<AgentSession>(pages)
  useEffect(() => {
    if (hasNext && !isRefreshing && !error) void loadNext()
  }, [hasNext, isRefreshing, error, loadNext])

  const { data: pins } = useQuery('/pins', { query: { entityType: 'session' }, enabled })
  const {
    isLoading: isPinsLoading,
    isRefreshing: isPinsRefreshing,
    togglePin,
  } = usePins('session', { enabled })
  const pinIdBySessionId = useMemo(() => new Map(pins?.map(({ id, entityId }) => [entityId, id])), [pins])

  const { trigger: remove } = useMutation('DELETE', '/agent-sessions/:sessionId', { refresh })
  const { trigger: removeAll } = useMutation('DELETE', '/agent-sessions', { refresh })
  const { trigger: order } = useMutation('PATCH', '/agent-sessions/:id/order', { refresh })
  const operations = useMemo(
    () => ({
      deleteSession: (sessionId: string) => remove({ params: { sessionId } }),
      deleteSessions: (ids: string[]) => removeAll({ query: { ids } }),
      reorderSession: (id: string, anchor: Anchor) => order({ params: { id }, body: anchor }),
    }),
    [remove, removeAll, order],
  )
  return {
    sessions,
    pinIdBySessionId,
    hasMore: hasNext,
    error,
    isLoading,
    isLoadingMore: !isLoading && hasNext,
    isValidating: isRefreshing,
    isFullyLoaded: !isLoading && !hasNext,
    isLoadingAll: isLoading || hasNext,
    isPinsLoading,
    isPinsRefreshing,
    reload: list.refresh,
    togglePin,
    ...operations,
  }
}
