import { useEffect, useRef } from 'react'

import { useInfiniteFlatItems, useInfiniteQuery } from '@renderer/hooks/dataApi'
import { tellFailure } from '@renderer/services/tellFailure'

interface Filter {
  search?: string
  star?: boolean
  pageSize?: number
}

/** Earlier translations, the newest first, page by page. */
export function useTranslateHistories({ search = '', star, pageSize = 20 }: Filter = {}) {
  const query = { search: search.trim() || undefined, star: star || undefined }
  const list = useInfiniteQuery('/translate/histories', { query, limit: pageSize })
  const { pages, hasNext, isLoading, isRefreshing, error, loadNext, reset } = list
  const items = useInfiniteFlatItems(pages)

  const hasTold = useRef(false)
  useEffect(() => {
    if (!error) return
    if (!hasTold.current)
      tellFailure(error, 'translate.history.error.load', 'Failed to load translate histories')
    hasTold.current = true
  }, [error])

  return {
    items,
    total: pages[0]?.total ?? 0,
    hasMore: hasNext,
    isLoading,
    isLoadingMore: isRefreshing && pages.length > 0,
    isValidating: isRefreshing,
    error,
    loadMore: () => (hasNext && !isRefreshing ? loadNext() : Promise.resolve()),
    refresh: reset,
    status: error ? 'error' : isLoading ? 'loading' : 'ready',
  } as const
}
