import { knowledgeBaseService } from '../../data/knowledge/KnowledgeBaseService'
import { knowledgeItemService } from '../../data/knowledge/KnowledgeItemService'
import { collectKnowledgeReservedRelativePaths, type ReservedPaths } from './layout'

/**
 * What is taken in a base, to be read and used while holding its lock. Items under deletion count, too: their files
 * are removed later, and would take with them what lies in the same place by then. `without`: items that make room.
 */
export function collectReservedPathsOfBase(
  baseId: string,
  { without = new Set() }: { without?: ReadonlySet<string> } = {},
): ReservedPaths {
  const deletingRoots = knowledgeItemService
    .getDeletingRootGroups()
    .flatMap((group) => (group.baseId === baseId ? group.rootItemIds : []))
  const items = [
    ...knowledgeItemService.getItemsByBaseId(baseId),
    ...knowledgeItemService.getSubtreeItems(baseId, deletingRoots, { includeRoots: true }),
  ]
  const { fileProcessorId } = knowledgeBaseService.getById(baseId)
  return collectKnowledgeReservedRelativePaths(
    items.filter(({ id }) => !without.has(id)),
    { fileProcessorId },
  )
}
