import type { KnowledgeItem } from '@shared/data/knowledge'

import { loggerService } from '../core/logger'
import { knowledgeItemService } from '../data/knowledge/KnowledgeItemService'
import { isNotFound } from './notFound'

const logger = loggerService.withContext('KnowledgeConcepts')

/** Names a document within its base, for people, models and other programs: where it lies there. Folders have none. */
export function deriveConceptId({ id, type, data, status }: KnowledgeItem): string | undefined {
  if (type === 'directory') return undefined
  if (!data.relativePath && status === 'completed') {
    logger.warn('deriveConceptId: completed item has no material relativePath', { itemId: id, type })
  }
  return data.relativePath
}

/** Those that may be found: what the index holds of a document counts until something newer takes its place. */
export function loadVisibleItems(baseId: string, materialIds: Iterable<string>): Map<string, KnowledgeItem> {
  const visible = new Map<string, KnowledgeItem>()
  for (const id of new Set(materialIds)) {
    try {
      const item = knowledgeItemService.getById(id)
      if (item.baseId === baseId && item.status !== 'deleting') visible.set(id, item)
    } catch (error) {
      if (!isNotFound(error)) throw error
    }
  }
  return visible
}
