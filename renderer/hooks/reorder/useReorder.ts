import type { DataApiPath } from '@shared/data/api'
import type { Anchor, Move } from '@shared/data/api/order'
import { useMemo } from 'react'

import { dataApiService } from '@renderer/services/dataApi/DataApiService'
import { loggerService } from '@renderer/services/LoggerService'
import { isRecord } from '@renderer/services/shareStructure'

import { useInvalidateCache, useReadCache, useWriteCache } from '../dataApi'
import { useLatest } from '../useLatest'
import { computeMinimalMoves, DEFAULT_ID_KEY, reorderLocally } from './minimalMoves'

const logger = loggerService.withContext('useReorder')

/** The lists whose order the data API keeps. */
export type OrderedListPath = DataApiPath extends infer Path
  ? Path extends `${infer List}/order:batch`
    ? List & DataApiPath
    : never
  : never

export interface ReorderOptions<Item> {
  /** That of the view, when it reads the list with one. */
  query?: object
  idKey?: string
  /** For cached answers that hold their items elsewhere than in `items`. */
  selectItems?: (cached: unknown) => Item[]
  updateItems?: (cached: unknown, items: Item[]) => unknown
}

/**
 * Puts a list in another order, shown at once and taken back when it can't be stored:
 *
 *     const { applyReorderedList } = useReorder('/paintings')
 */
export function useReorder<Item extends object>(path: OrderedListPath, options: ReorderOptions<Item> = {}) {
  const read = useReadCache()
  const write = useWriteCache()
  const invalidate = useInvalidateCache()
  const latest = useLatest(options)

  return useMemo(() => {
    const change = async (
      arrange: (items: Item[], idKey: string) => Item[],
      send: (moves: Move[]) => Promise<unknown>,
    ): Promise<void> => {
      const { query, idKey = DEFAULT_ID_KEY, selectItems = itemsOf, updateItems = withItems } = latest.current
      const cached: unknown = read(path, query)
      const items = selectItems(cached) as Item[]
      const reordered = arrange(items, idKey)
      const moves = computeMinimalMoves(items, reordered, idKey)
      if (!moves.length) return
      await write(path, updateItems(cached, reordered) as never, query)
      try {
        await send(moves)
      } catch (error) {
        logger.error(`Failed to reorder ${path}`, error)
        throw error
      } finally {
        await invalidate(path)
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
  }, [path, read, write, invalidate, latest])
}

const isPage = (value: unknown): value is { items: unknown[] } =>
  isRecord(value) && Array.isArray(value['items'])

function itemsOf(cached: unknown): unknown[] {
  if (Array.isArray(cached)) return cached
  return isPage(cached) ? cached.items : []
}

const withItems = (cached: unknown, items: unknown[]): unknown =>
  isPage(cached) ? { ...cached, items } : items
