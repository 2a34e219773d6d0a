import type { Painting } from '@shared/data/painting'
import { useEffect, useState } from 'react'

import { useInfiniteFlatItems, useInfiniteQuery } from '@renderer/hooks/dataApi'
import { loggerService } from '@renderer/services/LoggerService'

import { type PaintingData, recordToPaintingData } from './painting'

const logger = loggerService.withContext('usePaintingHistory')
const HISTORY_PAGE_SIZE = 20

/** The stored paintings with their pictures. */
export function usePaintingHistory() {
  const list = useInfiniteQuery('/paintings', { limit: HISTORY_PAGE_SIZE })
  const records = useInfiniteFlatItems(list.pages)
  const [shown, setShown] = useState<{ records: readonly Painting[]; items: PaintingData[] }>({
    records: [],
    items: [],
  })
  useEffect(() => {
    let isCurrent = true
    Promise.all(records.map(recordToPaintingData)).then(
      (items) => isCurrent && setShown({ records, items }),
      (error: unknown) => {
        logger.error('Failed to hydrate painting history', error as Error)
        if (isCurrent) setShown({ records, items: [] })
      },
    )
    return () => {
      isCurrent = false
    }
  }, [records])
  return {
    items: shown.items,
    isLoading: list.isLoading || list.isRefreshing || shown.records !== records,
    hasMore: list.hasNext,
    loadMore: list.loadNext,
  }
}
