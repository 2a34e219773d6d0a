import type { KnowledgeBase } from '@shared/data/knowledge'
import { LOCAL_EMBEDDING_MAX_INPUT_TOKENS, LOCAL_EMBEDDING_UNIQUE_MODEL_ID } from '@shared/data/localModel'

import { application } from '../../core/application'
import type { HashedMaterial } from '../KnowledgeVectorStoreService'
import { refineChunksByTokenLimit } from '../store/chunking'

const MOST_OVERLAP_TOKENS = 200

/** The model of this computer leaves out what is too much for it, so its own count decides how long a piece is. */
export async function refineLocalEmbeddingChunks(
  { embeddingModelId, chunkSize, chunkOverlap }: KnowledgeBase,
  material: HashedMaterial,
  signal: AbortSignal,
): Promise<HashedMaterial> {
  if (embeddingModelId !== LOCAL_EMBEDDING_UNIQUE_MODEL_ID) return material
  const count = (texts: readonly string[]) =>
    application.get('EmbeddingInferenceService').countTokens(texts, signal)
  const maxTokens = Math.min(chunkSize, LOCAL_EMBEDDING_MAX_INPUT_TOKENS)
  const texts = material.chunks.map(({ text }) => text)
  const counts = await count(texts)
  if (counts.every((tokens) => tokens <= maxTokens)) return material
  const known = new Map(texts.map((text, at) => [text, counts[at]!]))
  const refined = await refineChunksByTokenLimit(material, {
    maxTokens,
    overlapTokens: Math.min(chunkOverlap, MOST_OVERLAP_TOKENS),
    countTokens: async (text) => known.get(text) ?? (await count([text]))[0]!,
  })
  return application.get('KnowledgeVectorStoreService').hash(refined)
}
