import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { KnowledgeBase, KnowledgeItem } from '@shared/data/knowledge'

import { application } from '../core/application'
import { loggerService } from '../core/logger'
import { knowledgeItemService } from '../data/knowledge/KnowledgeItemService'
import { deleteKnowledgeItemFiles } from './files/layout'
import { collectReservedPathsOfBase } from './files/reservedPaths'
import { classifyKnowledgeItemSource } from './itemSource'
import { isIndexableKnowledgeItem } from './jobs/indexDocuments'

const logger = loggerService.withContext('KnowledgePurge')

interface PurgeOptions {
  /** Goes into the log with whatever fails. */
  reason: string
  /** The same texts are about to come back, and need not be paid for again. */
  keepVectors?: boolean
}

/** What the index holds of the items, then their files, then their rows. The caller holds the lock of the base. */
export async function purgeKnowledgeSubtreeWithinLock(
  base: KnowledgeBase,
  items: readonly KnowledgeItem[],
  { reason, keepVectors }: PurgeOptions,
): Promise<void> {
  if (items.length === 0) return
  const store = await application.get('KnowledgeVectorStoreService').getIndexStoreIfExists(base)
  const materialIds = items.filter(isIndexableKnowledgeItem).map(({ id }) => id)
  await store?.deleteMaterials(materialIds, { keepVectors })
  await deleteKnowledgeItemFilesBestEffort(base.id, items, reason)
  knowledgeItemService.deleteItemsByIds(
    base.id,
    items.map(({ id }) => id),
  )
}

async function deleteKnowledgeItemFilesBestEffort(
  baseId: string,
  items: readonly KnowledgeItem[],
  reason: string,
): Promise<void> {
  try {
    const without = new Set(items.map(({ id }) => id))
    await deleteKnowledgeItemFiles(baseId, items, collectReservedPathsOfBase(baseId, { without }))
  } catch (error) {
    const itemIds = items.map(({ id }) => id)
    logger.warn('Failed to remove the files of knowledge items', { baseId, reason, itemIds }, error)
  }
}

export async function reclaimKnowledgeIndexSpace(base: KnowledgeBase): Promise<void> {
  const details = { baseId: base.id }
  try {
    const store = await application.get('KnowledgeVectorStoreService').getIndexStoreIfExists(base)
    const result = await store?.reclaimSpace()
    if (!result?.vacuumed) return
    const { reclaimedBytes } = result
    logger.info('Reclaimed knowledge index space after delete', { ...details, reclaimedBytes })
  } catch (error) {
    logger.warn('Failed to reclaim knowledge index space after delete', details, error)
  }
}

const REINDEX_ALLOWED_STATUSES: readonly string[] = ['completed', 'failed']

export async function assertSubtreesCanReindex(
  baseId: string,
  rootItemIds: readonly string[],
): Promise<void> {
  const items = knowledgeItemService.getSubtreeItems(baseId, rootItemIds, { includeRoots: true })
  const rootIds = new Set(rootItemIds)
  const states = await Promise.all(items.filter(({ id }) => rootIds.has(id)).map(classifyKnowledgeItemSource))
  const count = (state: string) => states.filter((each) => each === state).length
  const refuse = (reason: string, message: string) =>
    DataApiErrorFactory.validation({ item: [reason] }, message)
  if (count('missing') > 0) {
    throw refuse(
      `Knowledge item source no longer exists on disk for ${count('missing')} item(s)`,
      'Cannot reindex a knowledge item whose source file or folder no longer exists; delete it and add it again to rebuild',
    )
  }
  if (count('unverifiable') > 0) {
    throw refuse(
      `Could not verify the knowledge item source on disk for ${count('unverifiable')} item(s)`,
      'Could not verify the knowledge item source (it may be temporarily unavailable); please try again',
    )
  }
  assertNothingBusy(items)
}

export function assertNothingBusy(items: readonly KnowledgeItem[]): void {
  const busy = Map.groupBy(
    items.filter(({ status }) => !REINDEX_ALLOWED_STATUSES.includes(status)),
    ({ status }) => status,
  )
  if (busy.size === 0) return
  const counts = [...busy].map(([status, ofStatus]) => `${status}=${ofStatus.length}`).sort()
  throw DataApiErrorFactory.validation(
    { item: [`Knowledge item subtree is still running or being deleted: ${counts.join(', ')}`] },
    'Cannot reindex knowledge item until the entire subtree is completed or failed',
  )
}
