import {
  KNOWLEDGE_RUNTIME_ITEMS_MAX,
  type KnowledgeAddConflictStrategy,
  type KnowledgeAddItemInput,
  type KnowledgeAddResult,
  type KnowledgeItem,
} from '@shared/data/knowledge'
import { useCallback } from 'react'

import { ipcApi } from '@renderer/services/ipcApi'
import { loggerService } from '@renderer/services/LoggerService'

import { useInvalidateCache } from '../dataApi'
import { logFailure } from '../logFailure'
import { useBusyAction } from './useBusyAction'

const adding = loggerService.withContext('useAddKnowledgeItems')
const deleting = loggerService.withContext('useDeleteKnowledgeItem')
const reindexing = loggerService.withContext('useReindexKnowledgeItem')

function requireBase(baseId: string): void {
  if (!baseId) throw new Error('Knowledge base id is required')
}

/** Refreshes the lists of a knowledge base. The change itself is stored, so an error is only logged. */
function useRefreshItems(baseId: string) {
  const invalidate = useInvalidateCache()
  return async (logger: typeof adding, message: string, details: object = {}): Promise<void> => {
    try {
      await invalidate([`/knowledge-bases/${baseId}/items`, '/knowledge-bases'])
    } catch (error) {
      logger.error(message, { baseId, ...details, error })
    }
  }
}

export function useAddKnowledgeItems(baseId: string) {
  const refresh = useRefreshItems(baseId)
  const { run, isBusy, error } = useBusyAction(
    async (items: KnowledgeAddItemInput[], conflictStrategy: KnowledgeAddConflictStrategy) => {
      let hasChanged = true // Also after a failure, since a part may have been taken.
      try {
        const details = { baseId, sourceCount: items.length }
        const request = ipcApi.request('knowledge.add_items', { baseId, items, conflictStrategy })
        const result = await logFailure(adding, 'Failed to add knowledge sources', details, request)
        hasChanged = result.status === 'added'
        return result
      } finally {
        if (hasChanged) await refresh(adding, 'Failed to refresh knowledge source list after submit')
      }
    },
  )
  const submit = useCallback(
    async (
      items: KnowledgeAddItemInput[],
      strategy: KnowledgeAddConflictStrategy,
    ): Promise<KnowledgeAddResult> => {
      requireBase(baseId)
      if (items.length === 0) throw new Error('At least one knowledge source must be selected')
      return run(items, strategy)
    },
    [baseId, run],
  )
  return { submit, isSubmitting: isBusy, error }
}

interface ListChange {
  route: 'knowledge.delete_items' | 'knowledge.reindex_items'
  logger: typeof adding
  verb: 'delete' | 'reindex'
}

/** Changes items in batches, because the number per request is limited. The first batch that fails ends it. */
function useItemsChange(baseId: string, { route, logger, verb }: ListChange) {
  const refresh = useRefreshItems(baseId)
  const { run, isBusy, error } = useBusyAction(async (itemIds: readonly string[]): Promise<void> => {
    const change = async () => {
      for (let start = 0; start < itemIds.length; start += KNOWLEDGE_RUNTIME_ITEMS_MAX) {
        const part = itemIds.slice(start, start + KNOWLEDGE_RUNTIME_ITEMS_MAX)
        await ipcApi.request(route, { baseId, itemIds: part })
      }
    }
    const details = { baseId, itemIds }
    try {
      await logFailure(logger, `Failed to ${verb} knowledge source`, details, change())
    } finally {
      await refresh(logger, `Failed to refresh knowledge source list after ${verb}`, { itemIds })
    }
  })
  const changeItems = useCallback(
    async (itemIds: readonly string[]): Promise<void> => {
      requireBase(baseId)
      await run(itemIds)
    },
    [baseId, run],
  )
  const changeItem = useCallback(({ id }: Pick<KnowledgeItem, 'id'>) => changeItems([id]), [changeItems])
  return { changeItems, changeItem, isBusy, error }
}

export function useDeleteKnowledgeItem(baseId: string) {
  const { changeItems, changeItem, isBusy, error } = useItemsChange(baseId, {
    route: 'knowledge.delete_items',
    logger: deleting,
    verb: 'delete',
  })
  return { deleteItems: changeItems, deleteItem: changeItem, isDeleting: isBusy, error }
}

export function useReindexKnowledgeItem(baseId: string) {
  const { changeItems, changeItem, isBusy, error } = useItemsChange(baseId, {
    route: 'knowledge.reindex_items',
    logger: reindexing,
    verb: 'reindex',
  })
  return { reindexItems: changeItems, reindexItem: changeItem, isReindexing: isBusy, error }
}
