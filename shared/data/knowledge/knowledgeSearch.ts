import type { KnowledgeItemType } from './knowledgeItem'

/** Meaning of search scores. "relevance": how well a chunk answers, from 0 to 1. "ranking": only the order counts. */
export type KnowledgeScoreKind = 'relevance' | 'ranking'

/** A chunk of a document that a search has found. */
export interface KnowledgeSearchResult {
  id: string
  pageContent: string
  /** From 0 to 1; higher is better. */
  score: number
  scoreKind: KnowledgeScoreKind
  /** Position in the results, from 1; only set after reranking by a model. */
  rank?: number
  /** Path of the document within its base, which identifies it. */
  conceptId: string
  title: string
  metadata: {
    itemId: string
    itemType: KnowledgeItemType
    /** Position of the chunk in its document, from 0. */
    chunkIndex: number
    /** Start of the chunk in the extracted text, in characters; `charEnd` is its end. */
    charStart: number
    charEnd: number
  }
}

/** A chunk of a document, the unit that is indexed and searched. */
export interface KnowledgeChunk {
  id: string
  content: string
  metadata: {
    /** Position of the chunk in its document, from 0. */
    chunkIndex: number
    tokenCount: number
    /** Start of the chunk in the extracted text, in characters; `charEnd` is its end. */
    charStart: number
    charEnd: number
  }
}

/** Codes of errors that the knowledge routes return; pages compare them. */
export const knowledgeErrorCodes = {
  /** The copy of the file in the base is missing. */
  SOURCE_PATH_UNAVAILABLE: 'KNOWLEDGE_SOURCE_PATH_UNAVAILABLE',
} as const
