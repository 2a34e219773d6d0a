import type { KnowledgeItem } from '@shared/data/knowledge'
import { useState } from 'react'

import { useInfiniteFlatItems, useInfiniteQuery } from '../dataApi'

const KNOWLEDGE_ITEMS_PAGE_SIZE = 50
const KNOWLEDGE_ITEMS_POLLING_INTERVAL = 2000

type Page = { items: KnowledgeItem[] }

const isSettled = ({ status }: KnowledgeItem): boolean => status === 'completed' || status === 'failed'
const isAnyInProgress = (pages: readonly Page[] = []): boolean =>
  pages.some(({ items }) => !items.every(isSettled))

/** What a base holds at the top or in one of its folders. While work on any of it goes on, the list is read again. */
export function useKnowledgeItems(baseId: string, groupId: string | null = null) {
  const [isInProgress, setIsInProgress] = useState(false)
  const { pages, hasNext, loadNext, isLoading, error, refresh } = useInfiniteQuery(
    '/knowledge-bases/:id/items',
    {
      params: { id: baseId },
      query: { groupId },
      limit: KNOWLEDGE_ITEMS_PAGE_SIZE,
      enabled: baseId !== '',
      fetchOptions: {
        refreshInterval: (loaded) => (isAnyInProgress(loaded) ? KNOWLEDGE_ITEMS_POLLING_INTERVAL : 0),
        // Otherwise most of these readings would be taken for repeats.
        dedupingInterval: KNOWLEDGE_ITEMS_POLLING_INTERVAL / 2,
        revalidateAll: isInProgress,
      },
    },
  )
  const isBusy = isAnyInProgress(pages)
  if (isBusy !== isInProgress) setIsInProgress(isBusy)
  return {
    items: useInfiniteFlatItems(pages),
    total: pages[0]?.total ?? 0,
    isLoading,
    error,
    hasMore: hasNext,
    loadMore: loadNext,
    refresh,
  }
}
