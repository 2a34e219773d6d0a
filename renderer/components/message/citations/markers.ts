import { codeRanges, replaceRanges, type TextRange } from '@shared/markdown/ranges'
import type { CitationRecord } from './record'

/** How an answer names its sources: "[cite:ID]" after a statement, with the exact id of a tool's result. */
const CITATION_MARKER_PATTERN = /(\s*)\[cite:([A-Za-z0-9_-]+)\]/g
const MARKER = /\[cite:([A-Za-z0-9_-]+)\]/g
const MARKER_RUN = /\[cite:[A-Za-z0-9_-]+\](?:[ \t]*\[cite:[A-Za-z0-9_-]+\])+/g
/** Several in one, as some models write it. */
const MARKER_LIST = /\[cite:([A-Za-z0-9_-]+(?:\s*[,;]\s*(?:cite:)?[A-Za-z0-9_-]+)+)\]/g

/** The sources that the tools of a message have found. */
export interface MessageCitations {
  byId: ReadonlyMap<string, CitationRecord>
  byMarkerNumber: ReadonlyMap<number, CitationRecord>
}

/** By the key of a marker: the source with the number that is shown for it. */
export type DisplayCitations = ReadonlyMap<string, CitationRecord>

interface MarkerProjection {
  content: string
  byMarker: DisplayCitations
  /** In the order in which the text first names them. */
  cited: CitationRecord[]
}

/** Changes a text and leaves the code in it alone. */
export function mapMarkdownOutsideCode(content: string, transform: (text: string) => string): string {
  const ranges: TextRange[] = []
  let end = 0
  for (const [from, to] of codeRanges(content)) {
    if (from > end) ranges.push([end, from])
    end = to
  }
  if (end < content.length) ranges.push([end, content.length])
  return replaceRanges(content, ranges, transform)
}

export const stripCitationMarkers = (text: string): string =>
  mapMarkdownOutsideCode(text, (stretch) => stretch.replace(CITATION_MARKER_PATTERN, ''))

/** By id, and by the number of a result where no id is called like it. */
const createCitationLookup = ({ byId, byMarkerNumber }: MessageCitations): DisplayCitations =>
  new Map([
    ...Array.from(byMarkerNumber, ([number, citation]) => [String(number), citation] as const),
    ...byId,
  ])

const normalizeMarkerContent = (text: string): string =>
  text.replace(MARKER_LIST, (_, keys: string) =>
    keys
      .split(/\s*[,;]\s*/)
      .map((key) => `[cite:${key.replace(/^cite:/, '')}]`)
      .join(''),
  )

/** Numbers the sources of all texts of a message together, in the order in which they are named. */
export function resolveCitationMarkerParts(
  contents: readonly string[],
  citations: MessageCitations,
): MarkerProjection[] {
  const lookup = createCitationLookup(citations)
  const displayed = new Map<CitationRecord, CitationRecord>()
  const display = (citation: CitationRecord) => {
    const known = displayed.get(citation)
    if (known) return known
    const copy = { ...citation, number: displayed.size + 1 }
    displayed.set(citation, copy)
    return copy
  }
  return contents.map((source) => {
    const byMarker = new Map<string, CitationRecord>()
    const cited = new Set<CitationRecord>()
    const content = mapMarkdownOutsideCode(source, (stretch) => {
      const text = normalizeMarkerContent(stretch)
      for (const [, key = ''] of text.matchAll(MARKER)) {
        const citation = lookup.get(key)
        if (!citation) continue
        const shown = display(citation)
        byMarker.set(key, shown)
        cited.add(shown)
      }
      return collapseMarkerRuns(text, byMarker)
    })
    return { content, byMarker, cited: [...cited] }
  })
}

const resolveCitationMarkers = (content: string, citations: MessageCitations): MarkerProjection =>
  resolveCitationMarkerParts([content], citations)[0]!

/** Names each source once where several markers stand together. */
function collapseMarkerRuns(text: string, byMarker: DisplayCitations): string {
  return text.replace(MARKER_RUN, (run) => {
    const seen = new Set<CitationRecord>()
    return Array.from(run.matchAll(MARKER))
      .filter(([, key = '']) => {
        const citation = byMarker.get(key)
        if (!citation) return true
        if (seen.has(citation)) return false
        seen.add(citation)
        return true
      })
      .map(([marker]) => marker)
      .join('')
  })
}

/** With the numbers of the whole message, where they are given. */
export function withToolCitationTags(
  content: string,
  citations: MessageCitations,
  display?: DisplayCitations,
): { content: string; cited: CitationRecord[] } {
  if (!display) {
    const { content: resolved, byMarker, cited } = resolveCitationMarkers(content, citations)
    return { content: mapCitationMarksToTags(resolved, byMarker), cited }
  }
  const cited = new Set<CitationRecord>()
  const resolved = mapMarkdownOutsideCode(content, (stretch) => {
    const text = normalizeMarkerContent(stretch)
    for (const [, key = ''] of text.matchAll(MARKER)) {
      const citation = display.get(key)
      if (citation) cited.add(citation)
    }
    return collapseMarkerRuns(text, display)
  })
  return { content: mapCitationMarksToTags(resolved, display), cited: [...cited] }
}

/** Puts small numbers in the place of markers. One that names nothing is left out: nobody could follow it. */
function mapCitationMarksToTags(content: string, byMarker: DisplayCitations): string {
  return mapMarkdownOutsideCode(content, (text) =>
    text.replace(CITATION_MARKER_PATTERN, (_, blank: string, key: string, at: number) => {
      const citation = byMarker.get(key)
      if (!citation) return ''
      const { number, url } = citation
      const tag = `<sup data-citation="${number}">${number}</sup>`
      // The number stays on the line of the word before it. Signs of lists and cells need their blank.
      const line = text.slice(text.lastIndexOf('\n', at - 1) + 1, at)
      const space = blank === ' ' && /\p{L}{2}.*[^|]$/u.test(line) ? '\u00a0' : blank
      return space + (isLinkedCitation(citation) ? `[${tag}](<${escapeTarget(url)}>)` : tag)
    }),
  )
}

/** The number of these is a link, which has the card of its source itself. */
export const isLinkedCitation = ({ url }: CitationRecord): boolean => /^https?:\/\//i.test(url)

const escapeTarget = (url: string): string =>
  url.replace(/[<>\\|\s]/g, (letter) => encodeURIComponent(letter))

/** The same numbers in brackets, for other programs. */
export function toExportable(
  content: string,
  citations: MessageCitations,
): { content: string; cited: CitationRecord[] } {
  const { content: resolved, byMarker, cited } = resolveCitationMarkers(content, citations)
  return {
    content: mapMarkdownOutsideCode(resolved, (text) =>
      text.replace(CITATION_MARKER_PATTERN, (_, blank: string, key: string) => {
        const citation = byMarker.get(key)
        return citation ? `${blank}[${citation.number}]` : ''
      }),
    ),
    cited,
  }
}

// ---- numbers of older messages ---------------------------------------------------------------------------

/** "[1]", "[^1]", "[[1]](address)", "[ref_1]", "【1†source】", and a small number with or without a link. */
const NUMBER_MARKS = [
  /\[<sup[^>]*>(\d+)<\/sup>\]\([^)\s]*\)/g,
  /\[\[(\d+)\]\]\([^)\s]*\)/g,
  /<sup[^>]*>(\d+)<\/sup>/g,
  /【(\d+)(?:†[^】]*)?】/g,
  /\[ref_(\d+)\]/g,
  /\[\^?(\d+)\^?\](?![(:])/g,
]

/** Turns the numbers that a search service wrote into the text into links to the sources stored beside it. */
export function withCitationTags(
  content: string,
  citations: readonly CitationRecord[],
  source?: unknown,
): string {
  if (!content || citations.length === 0) return content
  const byMarker = new Map<string, CitationRecord>()
  for (const citation of citations) {
    for (const number of [citation.number, ...(citation.otherNumbers ?? [])])
      byMarker.set(String(number), citation)
  }
  return mapCitationMarksToTags(normalizeCitationMarks(content, citations, source, byMarker), byMarker)
}

function normalizeCitationMarks(
  content: string,
  citations: readonly CitationRecord[],
  source: unknown,
  known: DisplayCitations,
): string {
  const supports = citations.find(({ metadata }) => Array.isArray(metadata))?.metadata
  const text = source === 'gemini' || supports ? markSupports(content, supports) : content
  return mapMarkdownOutsideCode(text, (stretch) =>
    NUMBER_MARKS.reduce(
      (before, mark) =>
        before.replace(mark, (found, number: string) => (known.has(number) ? `[cite:${number}]` : found)),
      stretch,
    ),
  )
}

interface GroundingSupport {
  segment?: { text?: string }
  groundingChunkIndices?: number[]
}

/** Here the text has no marks; a list says which sentence rests on which sources. */
function markSupports(content: string, supports: unknown): string {
  if (!Array.isArray(supports)) return content
  return (supports as GroundingSupport[]).reduce((text, { segment, groundingChunkIndices = [] }) => {
    const sentence = segment?.text
    const at = sentence ? text.indexOf(sentence) : -1
    if (at < 0) return text
    const end = at + sentence!.length
    const marks = groundingChunkIndices.map((index) => `[cite:${index + 1}]`).join('')
    return text.slice(0, end) + marks + text.slice(end)
  }, content)
}
