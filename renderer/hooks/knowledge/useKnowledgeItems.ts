import type { KnowledgeItem } from '@shared/data/knowledge'
import { useState } from 'react'

import { useInfiniteFlatItems, useInfiniteQuery } from '../dataApi'

const KNOWLEDGE_ITEMS_PAGE_SIZE = 50
const KNOWLEDGE_ITEMS_POLLING_INTERVAL = 2000

type Page = { items: KnowledgeItem[] }

const isSettled = ({ status }: KnowledgeItem): boolean => status === 'completed' || status === 'failed'
const isAnyInProgress = (pages: readonly Page[] = []): boolean =>
  pages.some(({ items }) => !items.every(isSettled))

/** The items of a knowledge base, at its top level or in a folder. The list is polled while any item is processed. */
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
        // Otherwise most of the polling requests would be dropped as duplicates.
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
