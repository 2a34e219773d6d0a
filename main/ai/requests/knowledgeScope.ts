import { loggerService } from '../../core/logger'

const logger = loggerService.withContext('KnowledgeScope')

/**
 * The knowledge bases that a turn may search: those chosen for it, as long as they are among the ones that were set
 * up. Equal sets give equal lists.
 */
export function resolveKnowledgeBaseScope(
  configuredIds: readonly string[] = [],
  selectedIds: readonly string[] = [],
): string[] {
  if (configuredIds.length === 0 || selectedIds.length === 0) {
    return canonical(configuredIds.length > 0 ? configuredIds : selectedIds)
  }
  const configured = new Set(configuredIds)
  const dropped = selectedIds.filter((id) => !configured.has(id))
  if (dropped.length > 0) {
    logger.warn('Dropped selected knowledge bases outside the static binding', { ids: dropped })
  }
  const allowed = selectedIds.filter((id) => configured.has(id))
  return canonical(allowed.length > 0 ? allowed : configuredIds)
}

const canonical = (ids: readonly string[]): string[] => [...new Set(ids)].sort()
