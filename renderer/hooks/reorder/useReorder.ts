import type { DataApiPath } from '@shared/data/api'
import type { Anchor, Move } from '@shared/data/api/order'
import { useMemo } from 'react'
import { unstable_serialize } from 'swr'

import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { loggerService } from '@renderer/services/LoggerService'
import { isRecord } from '@shared/utils/isRecord'

import { invalidate, pagedKey, queryKey, readEntry, writeEntry } from '../dataApi/queryCache'
import { useLatest } from '../useLatest'
import { computeMinimalMoves, DEFAULT_ID_KEY, reorderLocally } from './minimalMoves'

const logger = loggerService.withContext('useReorder')

/** Paths of the lists whose order the data API stores. */
type ListOf<Path> = Path extends `${infer List}/order:batch` ? List : never
type OrderedListPath = Extract<DataApiPath, ListOf<DataApiPath>>

export interface ReorderOptions<Item> {
  /** Must equal the query with which the view reads the list, if it has one. */
  query?: object
  /** Must equal the limit of the view, if it reads the list with `useInfiniteQuery`. */
  limit?: number
  idKey?: string
  /** For cached responses that don't have their items in `items`. */
  selectItems?: (cached: unknown) => Item[]
  updateItems?: (cached: unknown, items: Item[]) => unknown
}

/**
 * Reorders a list. The new order shows at once, and is reverted when it can't be stored (optimistic update):
 *
 *     const { applyReorderedList } = useReorder('/paintings')
 */
export function useReorder<Item extends object>(path: OrderedListPath, options: ReorderOptions<Item> = {}) {
  const latest = useLatest(options)

  return useMemo(() => {
    const change = async (
      arrange: (items: Item[], idKey: string) => Item[],
      send: (moves: Move[]) => Promise<unknown>,
    ): Promise<void> => {
      const { query, limit, idKey = DEFAULT_ID_KEY } = latest.current
      const [key, form] = limit
        ? [pagedKey(path, { ...query, limit }), pages]
        : [queryKey(path, query), answer]
      const { selectItems = form.itemsOf, updateItems = form.withItems } = latest.current
      const cached = readEntry(unstable_serialize(key))
      const items = selectItems(cached) as Item[]
      const reordered = arrange(items, idKey)
      const moves = computeMinimalMoves(items, reordered, idKey)
      if (!moves.length) return
      await writeEntry(key, updateItems(cached, reordered))
      try {
        await send(moves)
      } catch (error) {
        logger.error(`Failed to reorder ${path}`, error)
        throw error
      } finally {
        await invalidate([path])
      }
    }
    const patch = (route: string, body: unknown) =>
      dataApiService.request('PATCH', `${path}/${route}`, { body })
    return {
      /** Rejects when the order can't be stored; the list then shows the stored one again. */
      applyReorderedList: (newList: readonly Item[]) =>
        change(
          () => [...newList],
          (moves) => patch('order:batch', { moves }),
        ),
      moveItem: (id: string, anchor: Anchor) =>
        change(
          (items, idKey) => reorderLocally(items, id, anchor, idKey),
          () => patch(`${id}/order`, anchor),
        ),
    }
  }, [path, latest])
}

interface CachedForm {
  itemsOf: (cached: unknown) => unknown[]
  withItems: (cached: unknown, items: unknown[]) => unknown
}

const isPage = (value: unknown): value is { items: unknown[] } =>
  isRecord(value) && Array.isArray(value['items'])

/** Cached response of `useQuery`: a list, or an object with `items`. */
const answer: CachedForm = {
  itemsOf: (cached) => (Array.isArray(cached) ? cached : isPage(cached) ? cached.items : []),
  withItems: (cached, items) => (isPage(cached) ? { ...cached, items } : items),
}

/** Cached response of `useInfiniteQuery`: all loaded pages, each of which keeps its length. */
const pages: CachedForm = {
  itemsOf: (cached) => ((cached ?? []) as { items: unknown[] }[]).flatMap((page) => page.items),
  withItems(cached, items) {
    const rest = [...items]
    return (cached as { items: unknown[] }[]).map((page) => ({
      ...page,
      items: rest.splice(0, page.items.length),
    }))
  },
}
