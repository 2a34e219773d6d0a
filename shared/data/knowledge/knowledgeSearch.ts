import type { KnowledgeItemType } from './knowledgeItem'

/**
 * What the scores of a search mean. "relevance": how well a passage answers, from 0 to 1. "ranking": they only put the
 * passages in order.
 */
export type KnowledgeScoreKind = 'relevance' | 'ranking'

/** One passage that was found. */
export interface KnowledgeSearchResult {
  id: string
  pageContent: string
  /** From 0 to 1, the best first. */
  score: number
  scoreKind: KnowledgeScoreKind
  /** From 1; only after a model has put them in order. */
  rank?: number
  /** Names the document within its base: where it lies there. */
  conceptId: string
  title: string
  metadata: {
    itemId: string
    itemType: KnowledgeItemType
    /** Position of the passage in its document, from 0. */
    chunkIndex: number
    /** Its span in the text that was read. */
    charStart: number
    charEnd: number
  }
}

/** A piece of a document, as it is searched. */
export interface KnowledgeChunk {
  id: string
  content: string
  metadata: {
    /** From 0. */
    chunkIndex: number
    tokenCount: number
    /** Its span in the text that was read. */
    charStart: number
    charEnd: number
  }
}

/** The codes of the errors that the knowledge routes answer with; pages compare them. */
export const knowledgeErrorCodes = {
  /** The copy in the base is gone. */
  SOURCE_PATH_UNAVAILABLE: 'KNOWLEDGE_SOURCE_PATH_UNAVAILABLE',
} as const
