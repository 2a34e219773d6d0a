import {
  getKnowledgeItemDisplayTitle,
  type KnowledgeBase,
  type KnowledgeScoreKind,
  type KnowledgeSearchResult,
} from '@shared/data/knowledge'

import { application } from '../core/application'
import { loggerService } from '../core/logger'
import { assertBaseCanRunRuntimeOperation } from './baseState'
import { deriveConceptId, loadVisibleItems } from './concepts'
import { embedKnowledgeTexts, isCompletedVectorKnowledgeBase } from './embedding'
import { rerankWithAiService } from './rerank'
import type { IndexMatch } from './store/KnowledgeIndexStore'

const logger = loggerService.withContext('KnowledgeSearch')

const DEFAULT_DOCUMENT_COUNT = 6
/** Some of what is found may be hidden at the moment, and a model that puts passages in order wants a choice. */
const CANDIDATES_PER_RESULT = 4

/**
 * By words and, where the base has an embedding model, by meaning; best first. `onSilentModel` hears why that model said
 * nothing.
 */
export async function searchKnowledgeBase(
  baseId: string,
  query: string,
  onSilentModel?: (reason: unknown) => void,
): Promise<KnowledgeSearchResult[]> {
  const base = assertBaseCanRunRuntimeOperation(baseId, 'search')
  const { documentCount = DEFAULT_DOCUMENT_COUNT, rerankModelId, threshold } = base
  const store = await application.get('KnowledgeVectorStoreService').getIndexStoreIfExists(base)
  if (!store || !query.trim()) return []
  const queryEmbedding = await embedQuery(base, query, onSilentModel)
  const matches = await store.search({
    mode: queryEmbedding ? 'hybrid' : 'bm25',
    queryText: query,
    queryEmbedding,
    topK: documentCount * CANDIDATES_PER_RESULT,
  })
  const results = toResults(baseId, toComparableScores(matches))
  if (!rerankModelId || results.length === 0) return results.slice(0, documentCount)
  // Only the scores of a model that has read the passages say how good they are.
  const ranked = await rerankWithAiService(base, query, results, documentCount)
  const isRelevant = ({ score, scoreKind }: KnowledgeSearchResult) =>
    threshold === undefined || scoreKind !== 'relevance' || score >= threshold
  return ranked.filter(isRelevant).slice(0, documentCount)
}

export const scoreKindOf = ([first]: readonly KnowledgeSearchResult[]): KnowledgeScoreKind =>
  first?.scoreKind ?? 'ranking'

/** Whoever asks waits for the model no longer than this. */
const EMBEDDING_PATIENCE_MS = 5000

/** While the model can't be reached, words alone find a good deal. */
async function embedQuery(
  base: KnowledgeBase,
  query: string,
  onSilentModel?: (reason: unknown) => void,
): Promise<Float32Array | undefined> {
  if (!isCompletedVectorKnowledgeBase(base)) return undefined
  const patience = AbortSignal.timeout(EMBEDDING_PATIENCE_MS)
  try {
    return (await embedKnowledgeTexts(base, [query], patience))[0]
  } catch (error) {
    logger.warn('The question could not be embedded; searching by words alone', { baseId: base.id }, error)
    onSilentModel?.(patience.aborted ? patience.reason : error)
    return undefined
  }
}

/** Beside the best match, others with less of its points share nothing with the question but its filler words. */
const NOISE = 0.02

/**
 * From 0 to 1 and in the order of the matches. The best score says how good the best match is, so that those of
 * several bases can stand in one list.
 */
function toComparableScores(matches: IndexMatch[]): IndexMatch[] {
  const best = Math.abs(matches[0]?.score || 1)
  const relevance = Math.max(0, ...matches.map(({ similarity = 0 }) => similarity))
  // Where nothing has letters, the shortest piece comes first, and counts its length against it.
  const share = ({ score }: IndexMatch) => (score < 0 ? best / -score : score / best)
  return matches
    .filter((match) => share(match) >= NOISE)
    .map((match) => ({ ...match, score: relevance * share(match) }))
}

function toResults(baseId: string, matches: readonly IndexMatch[]): KnowledgeSearchResult[] {
  const items = loadVisibleItems(
    baseId,
    matches.map(({ materialId }) => materialId),
  )
  return matches.flatMap(({ unitId, materialId, unitIndex, charStart, charEnd, text, score }) => {
    const item = items.get(materialId)
    const conceptId = item && deriveConceptId(item)
    if (!conceptId) return []
    return {
      id: String(unitId),
      pageContent: text,
      score,
      scoreKind: 'ranking' as const,
      conceptId,
      title: getKnowledgeItemDisplayTitle(item),
      metadata: { itemId: item.id, itemType: item.type, chunkIndex: unitIndex, charStart, charEnd },
    }
  })
}
