import type { MessagePart } from '@shared/data/message'
import { isRecord } from '@shared/utils/isRecord'

import type { CitationRecord } from './record'

/** Sources that stand beside the text that names them: those of older versions, and of services that search by themselves. */

export function convertReferencesToCitations(references: readonly unknown[]): CitationRecord[] {
  const citations: CitationRecord[] = []
  for (const reference of references) {
    if (!isRecord(reference) || reference['category'] !== 'citation') continue
    const { citationType: kind, content } = reference
    if (kind === 'web' && isRecord(content)) citations.push(...normalizeWebResults(content['results']))
    if (kind === 'knowledge') citations.push(...readKnowledge(content, citations))
    if (kind === 'memory') citations.push(...readMemories(content))
  }
  // First the numbers, then the repeats: the text may count the places in the list.
  return dropRepeatedPages(assignMissingCitationNumbers(citations))
}

/** A page that the service itself has found for the answer. */
export const isSource = (part: MessagePart): boolean => part.type === 'source-url'

export const convertSourcesToCitations = (parts: readonly MessagePart[]): CitationRecord[] =>
  convertReferencesToCitations([
    { category: 'citation', citationType: 'web', content: { results: parts.filter(isSource) } },
  ])

interface CitationReference {
  citationBlockId: string
  citationBlockSource: unknown
}

export function convertReferencesToCitationReferences(
  references: readonly unknown[],
  blockId: string,
): CitationReference[] | undefined {
  const found = references
    .filter(isRecord)
    .filter(({ category }) => category === 'citation')
    .map(({ citationType, content }) => ({
      citationBlockId: blockId,
      citationBlockSource: citationType === 'web' && isRecord(content) ? content['source'] : undefined,
    }))
  return found.length > 0 ? found : undefined
}

// ---- web pages ------------------------------------------------------------------------------------------

const firstText = (...candidates: unknown[]): string =>
  candidates.find((candidate): candidate is string => typeof candidate === 'string' && candidate !== '') ?? ''

const member = (value: unknown, name: string): unknown => (isRecord(value) ? value[name] : undefined)

const toHostOrUrl = (url: string): string => URL.parse(url)?.host || url

/** The results of any search service that was ever asked. */
function normalizeWebResults(results: unknown): CitationRecord[] {
  const chunks = member(results, 'groundingChunks')
  if (Array.isArray(chunks)) {
    const supports = member(results, 'groundingSupports')
    return chunks.flatMap((chunk: unknown, index): CitationRecord[] => {
      const web = member(chunk, 'web')
      const url = firstText(member(web, 'uri'))
      if (!url) return []
      return [
        {
          number: index + 1,
          url,
          title: firstText(member(web, 'title'), toHostOrUrl(url)),
          showFavicon: true,
          type: 'websearch',
          ...(Array.isArray(supports) && { metadata: supports as unknown[] }),
        },
      ]
    })
  }
  const entries = Array.isArray(results) ? results : member(results, 'results')
  return Array.isArray(entries) ? entries.flatMap((entry) => normalizeWebResult(entry) ?? []) : []
}

function normalizeWebResult(entry: unknown): CitationRecord | undefined {
  if (typeof entry === 'string') {
    if (!entry) return undefined
    return { number: 0, url: entry, title: toHostOrUrl(entry), showFavicon: true, type: 'websearch' }
  }
  if (!isRecord(entry)) return undefined
  const { url_citation: cited, web } = entry
  const url = firstText(entry['url'], entry['link'], member(cited, 'url'), member(web, 'uri'))
  const title = firstText(
    entry['title'],
    member(cited, 'title'),
    member(web, 'title'),
    url && toHostOrUrl(url),
  )
  const content = firstText(entry['content'], extractOpenRouterContent(entry))
  if (!url && !title && !content) return undefined
  return {
    number: readExplicitCitationNumber(entry),
    url,
    title,
    ...(content && { content }),
    showFavicon: true,
    type: 'websearch',
  }
}

function extractOpenRouterContent(entry: unknown): string | undefined {
  const content = member(member(member(entry, 'providerMetadata'), 'openrouter'), 'content')
  return typeof content === 'string' ? content : undefined
}

/** Some services say which number their text uses: 3, "3" or "ref_3". */
function readExplicitCitationNumber({ number, index, refer }: Record<string, unknown>): number {
  const written = [number, index, refer].find(
    (value) => typeof value === 'number' || typeof value === 'string',
  )
  const explicit = Number(String(written ?? '').replace(/^ref_/, ''))
  return Number.isSafeInteger(explicit) && explicit > 0 ? explicit : 0
}

// ---- knowledge and memories ------------------------------------------------------------------------------

const STORED_FILE = /\[([^\]]*)\]\(http:\/\/file\/([^)]*)\)/

function readKnowledge(content: unknown, before: readonly CitationRecord[]): CitationRecord[] {
  const used = new Set(before.map(({ number }) => number))
  return (Array.isArray(content) ? content : []).filter(isRecord).map((item) => {
    const id = Number(item['id'])
    const number = id > 0 && !used.has(id) ? id : 0
    used.add(number)
    const source = firstText(item['sourceUrl'])
    const [, name, file] = STORED_FILE.exec(source) ?? []
    return {
      number,
      url: file === undefined ? source : `http://file/${file}`,
      title: name ?? source,
      content: firstText(item['content']),
      showFavicon: true,
      type: 'knowledge',
    }
  })
}

const readMemories = (content: unknown): CitationRecord[] =>
  (Array.isArray(content) ? content : []).filter(isRecord).map((item) => ({
    number: 0,
    url: '',
    title: `Memory ${firstText(item['hash']).slice(0, 8)}`.trim(),
    content: firstText(item['memory']),
    showFavicon: false,
    type: 'memory',
  }))

// ---- the list -------------------------------------------------------------------------------------------

/** Gives those without a number the smallest that are free. */
function assignMissingCitationNumbers(citations: readonly CitationRecord[]): CitationRecord[] {
  const taken = new Set(citations.map(({ number }) => number))
  let next = 1
  return citations.map((citation) => {
    if (citation.number > 0) return citation
    while (taken.has(next)) next += 1
    taken.add(next)
    return { ...citation, number: next }
  })
}

/** A page stands once, and answers to the numbers of its repeats. */
function dropRepeatedPages(citations: readonly CitationRecord[]): CitationRecord[] {
  const kept: CitationRecord[] = []
  for (const citation of citations) {
    const { url, type, number } = citation
    const index =
      type === 'websearch' && url ? kept.findIndex((other) => other.type === type && other.url === url) : -1
    const first = kept[index]
    if (!first) kept.push(citation)
    else if (first.number !== number) {
      kept[index] = { ...first, otherNumbers: [...(first.otherNumbers ?? []), number] }
    }
  }
  return kept
}
