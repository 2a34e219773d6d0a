import type { MetadataExtractor } from '@ai-sdk/openai-compatible'
import type { SharedV4ProviderMetadata } from '@ai-sdk/provider'
import { isRecord } from '@shared/utils/isRecord'

/**
 * The pages on which an answer over chat completions rests. Services name them beside the text, each in its own place, and
 * the SDK knows none of these.
 */
export interface FoundSource {
  url: string
  title?: string
}

/** Under this name they travel with the end of the answer. */
const NAMESPACE = 'foundSources'

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
const member = (value: unknown, name: string): unknown => (isRecord(value) ? value[name] : undefined)

/** The order is that of the numbers in the text; what comes later only adds titles and further pages. */
const PLACES: readonly ((answer: unknown) => unknown[])[] = [
  (answer) => listOf(member(answer, 'citations')),
  (answer) => listOf(member(answer, 'search_results')),
  (answer) => listOf(member(answer, 'web_search')),
  (answer) =>
    listOf(member(answer, 'choices'))
      .flatMap((choice) => [member(choice, 'delta'), member(choice, 'message')])
      .flatMap((message) => listOf(member(message, 'annotations')))
      .map((annotation) => member(annotation, 'url_citation')),
]

function collectSources(answer: unknown, found: Map<string, FoundSource>): void {
  for (const source of PLACES.flatMap((read) => read(answer))) {
    const url = typeof source === 'string' ? source : (member(source, 'url') ?? member(source, 'link'))
    const title = member(source, 'title')
    if (typeof url !== 'string' || !/^https?:/.test(url)) continue
    found.set(url, { url, ...found.get(url), ...(typeof title === 'string' && title && { title }) })
  }
}

const toMetadata = (found: Map<string, FoundSource>): SharedV4ProviderMetadata | undefined =>
  found.size > 0 ? { [NAMESPACE]: { sources: [...found.values()] as never } } : undefined

export const sourceExtractor: MetadataExtractor = {
  async extractMetadata({ parsedBody }) {
    const found = new Map<string, FoundSource>()
    collectSources(parsedBody, found)
    return toMetadata(found)
  },
  createStreamExtractor() {
    const found = new Map<string, FoundSource>()
    return { processChunk: (piece) => collectSources(piece, found), buildMetadata: () => toMetadata(found) }
  },
}

export const foundSourcesOf = (metadata: SharedV4ProviderMetadata | undefined): FoundSource[] =>
  listOf(metadata?.[NAMESPACE]?.['sources']) as FoundSource[]
