import type { KnowledgeBase, KnowledgeSearchResult } from '@shared/data/knowledge'
import { DataApiError, DataApiErrorFactory, ErrorCode } from '@shared/data/api/errors'
import { getErrorMessage } from '@shared/utils/errorMessage'
import { z } from 'zod'

import { application } from '../core/application'
import { loggerService } from '../core/logger'
import { knowledgeBaseService } from '../data/knowledge/KnowledgeBaseService'

const logger = loggerService.withContext('GatewayKnowledge')

export const KnowledgeSearchSchema = z.object({
  query: z.string().min(1),
  /** Absent or empty: all. */
  knowledge_base_ids: z.array(z.string()).optional(),
  document_count: z.int().positive().default(5),
})

interface Target {
  id: string
  name: string
}

export async function searchKnowledgeBases({
  query,
  knowledge_base_ids: ids = [],
  document_count: documentCount,
}: z.output<typeof KnowledgeSearchSchema>) {
  const targets = findTargets(ids)
  if (targets.length === 0) {
    const warnings = ['No knowledge bases configured. Please add knowledge bases in Vorelith.']
    return { query, results: [], total: 0, searched_bases: [], warnings }
  }
  const outcomes = await Promise.all(targets.map((target) => searchBase(target, query)))
  const failures = outcomes.filter((outcome) => 'failure' in outcome)
  if (failures.length === targets.length) {
    const originalError = failures.map(({ failure }) => failure).join('; ')
    const message = 'All knowledge base searches failed'
    throw DataApiErrorFactory.create(ErrorCode.SERVICE_UNAVAILABLE, message, { originalError })
  }
  const results = outcomes
    .flatMap((outcome) => ('hits' in outcome ? outcome.hits : []))
    .sort((one, other) => other.score - one.score)
    .slice(0, documentCount)
  const warnings = failures.map(({ name, failure }) => `Knowledge base "${name}" search failed: ${failure}`)
  return {
    query,
    results,
    total: results.length,
    searched_bases: targets,
    ...(warnings.length > 0 && { warnings }),
  }
}

function findTargets(ids: readonly string[]): Target[] {
  const toTarget = ({ id, name }: KnowledgeBase): Target => ({ id, name })
  if (ids.length === 0) return knowledgeBaseService.list({ page: 1, limit: 1000 }).items.map(toTarget)
  const targets = ids.flatMap((id) => {
    try {
      return toTarget(knowledgeBaseService.getById(id))
    } catch (error) {
      if (error instanceof DataApiError && error.code === ErrorCode.NOT_FOUND) return []
      throw error
    }
  })
  if (targets.length === 0) throw DataApiErrorFactory.notFound('KnowledgeBase', ids.join(', '))
  return targets
}

type Hit = KnowledgeSearchResult & { knowledge_base_id: string; knowledge_base_name: string }

async function searchBase(
  { id, name }: Target,
  query: string,
): Promise<{ hits: Hit[] } | { name: string; failure: string }> {
  try {
    const hits = await application.get('KnowledgeService').search(id, query)
    return { hits: hits.map((hit) => ({ ...hit, knowledge_base_id: id, knowledge_base_name: name })) }
  } catch (error) {
    logger.error(`Error searching knowledge base ${id}`, error)
    return { name, failure: getErrorMessage(error) }
  }
}
