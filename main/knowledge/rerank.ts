import type { KnowledgeBase, KnowledgeSearchResult } from '@shared/data/knowledge'
import { parseUniqueModelId } from '@shared/data/model'

import { application } from '../core/application'
import { loggerService } from '../core/logger'
import { isNotFound } from './notFound'

const logger = loggerService.withContext('KnowledgeRerank')

interface Ranking {
  originalIndex: number
  score?: number
}

/** In the order that a model gives them. A search never fails for want of it. */
export async function rerankWithAiService(
  base: KnowledgeBase,
  query: string,
  results: KnowledgeSearchResult[],
  topN: number,
): Promise<KnowledgeSearchResult[]> {
  const { id: baseId, rerankModelId } = base
  if (!rerankModelId || !isUniqueModelId(rerankModelId)) {
    logger.error('Skipping knowledge rerank because rerank model id is invalid', { baseId, rerankModelId })
    return results
  }
  try {
    const documents = results.map(({ pageContent }) => pageContent)
    const request = { uniqueModelId: rerankModelId, query, documents, topN }
    const { ranking } = await application.get('AiService').rerank(request)
    return mergeRerankResults(results, ranking)
  } catch (error) {
    const message = 'Knowledge rerank failed, returning vector search results'
    const details = { baseId, rerankModelId, topN }
    if (isPersistentRerankMisconfig(error)) logger.error(message, details, error)
    else logger.warn(message, details, error)
    return results
  }
}

function mergeRerankResults(
  results: readonly KnowledgeSearchResult[],
  ranking: readonly Ranking[],
): KnowledgeSearchResult[] {
  const scores = new Map(ranking.map(({ originalIndex, score = 0 }) => [originalIndex, score]))
  return results
    .flatMap((result, index) => {
      const score = scores.get(index)
      return score === undefined ? [] : { ...result, score, scoreKind: 'relevance' as const }
    })
    .sort((one, other) => other.score - one.score)
    .map((result, index) => ({ ...result, rank: index + 1 }))
}

function isUniqueModelId(id: string): boolean {
  try {
    const { providerId, modelId } = parseUniqueModelId(id)
    return Boolean(providerId && modelId)
  } catch {
    return false
  }
}

/** It stays so until the person changes something: the model is gone, or the key is refused. */
function isPersistentRerankMisconfig(error: unknown): boolean {
  const { statusCode } = error as { statusCode?: number }
  return isNotFound(error) || (statusCode !== undefined && [400, 401, 403, 404].includes(statusCode))
}
