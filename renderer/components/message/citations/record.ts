export interface KnowledgeDocumentRef {
  baseId: string
  conceptId: string
}

/** A source of an answer, as its number in the text leads to it. */
export interface CitationRecord {
  /** From 1 on; 0 as long as it has none. */
  number: number
  /** Empty when there is none. */
  url: string
  title: string
  content?: string
  showFavicon: boolean
  type: 'websearch' | 'knowledge' | 'memory'
  /** Where a passage of a knowledge base comes from. */
  document?: KnowledgeDocumentRef
  metadata?: unknown
  /** Further numbers by which the text may name it: the places of repeats that were left out. */
  otherNumbers?: number[]
}

type CitationRegistry = ReadonlyMap<number, CitationRecord>

const EMPTY_CITATION_REGISTRY: CitationRegistry = new Map()

export const createCitationRegistry = (citations: readonly CitationRecord[] = []): CitationRegistry =>
  citations.length === 0
    ? EMPTY_CITATION_REGISTRY
    : new Map(citations.map((citation) => [citation.number, citation]))
