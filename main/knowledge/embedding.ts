import { DataApiErrorFactory } from '@shared/data/api/errors'
import type { KnowledgeBase } from '@shared/data/knowledge'

import { application } from '../core/application'

type VectorKnowledgeBase = KnowledgeBase & { embeddingModelId: string; dimensions: number }

/** Whether a base has what it takes to turn texts into vectors. */
export const isCompletedVectorKnowledgeBase = (base: KnowledgeBase): base is VectorKnowledgeBase =>
  base.embeddingModelId !== null && base.dimensions !== null

export async function embedKnowledgeTexts(
  base: KnowledgeBase,
  values: string[],
  signal?: AbortSignal,
): Promise<Float32Array[]> {
  if (values.length === 0) return []
  const { embeddings } = await application.get('AiService').embedMany({
    uniqueModelId: base.embeddingModelId!,
    values,
    ...(signal && { requestOptions: { signal } }),
  })
  // Ordinary lists of numbers take ten times as long on their way to the thread of the indexes.
  const vectors = embeddings.map((vector) =>
    vector instanceof Float32Array ? vector : new Float32Array(vector),
  )
  return assertEmbeddingVectors(base, values.length, vectors)
}

/** A vector of another width, or in another's place, would make the search answer nonsense. */
function assertEmbeddingVectors(
  base: KnowledgeBase,
  expected: number,
  vectors: Float32Array[],
): Float32Array[] {
  const refuse = (reason: string) => DataApiErrorFactory.invalidOperation('embed knowledge content', reason)
  const { id, dimensions } = base
  if (!isCompletedVectorKnowledgeBase(base)) {
    throw refuse(`Knowledge base '${id}' has no embedding dimensions configured`)
  }
  if (vectors.length !== expected) {
    throw refuse(
      `Embedding model returned ${vectors.length} vectors for ${expected} inputs in knowledge base '${id}'`,
    )
  }
  for (const [index, { length }] of vectors.entries()) {
    if (length === 0) {
      throw refuse(`Embedding model returned empty vector at index ${index} for knowledge base '${id}'`)
    }
    if (length !== dimensions) {
      throw refuse(
        `Embedding model returned vector width ${length}, expected ${dimensions}, at index ${index} for knowledge base '${id}'`,
      )
    }
  }
  return vectors
}
