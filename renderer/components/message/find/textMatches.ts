import { escapePattern } from '@shared/utils/escapePattern'
import { searchPattern } from '@shared/utils/searchPattern'

export interface SearchOptions {
  caseSensitive?: boolean
  wholeWord?: boolean
}

interface MatchOptions extends SearchOptions {
  /** "cafe" also finds "café", as the searches through lists do. */
  foldsAccents?: boolean
}

/** Places in a text; `end` is the one after the last character. */
interface TextMatch {
  start: number
  end: number
}

/** Where a text has another one in it, from left to right and never overlapping. */
export function findTextMatches(
  text: string,
  searched: string,
  { caseSensitive = false, wholeWord = false, foldsAccents = false }: MatchOptions = {},
): TextMatch[] {
  if (!searched) return []
  const wanted = withTypedBlanks(searched)
  const source = foldsAccents && !caseSensitive ? searchPattern(wanted) : escapePattern(wanted)
  const pattern = new RegExp(source, caseSensitive ? 'gu' : 'giu')
  const matches = Array.from(withTypedBlanks(text).matchAll(pattern), ({ index, 0: found }) => ({
    start: index,
    end: index + found.length,
  }))
  if (!wholeWord || matches.length === 0) return matches

  const starts = new Set<number>()
  const ends = new Set<number>()
  for (const { index, segment, isWordLike } of words.segment(text)) {
    if (!isWordLike) continue
    starts.add(index)
    ends.add(index + segment.length)
  }
  return matches.filter(({ start, end }) => starts.has(start) && ends.has(end))
}

const words = new Intl.Segmenter(undefined, { granularity: 'word' })

/** Numbers are held together by blanks that nobody types. Each place stays where it is. */
const withTypedBlanks = (text: string): string => text.replaceAll(/[\u00A0\u2009\u202F]/g, ' ')

/** No word goes on from one into the next. */
const BLOCKS = 'p, li, td, th, h1, h2, h3, h4, h5, h6'

/** The same matches in what is drawn; one may begin in one element and end in another. */
export function findRangesInScope(
  root: Node,
  searched: string,
  options?: MatchOptions,
  filter?: NodeFilter,
): Range[] {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT, filter)
  const pieces: { node: Node; start: number; end: number }[] = []
  let text = ''
  let lastBlock: Element | null | undefined
  while (walker.nextNode()) {
    const node = walker.currentNode
    const block = node.parentElement?.closest(BLOCKS)
    if (block !== lastBlock) text += '\n'
    lastBlock = block
    const start = text.length
    text += node.nodeValue ?? ''
    pieces.push({ node, start, end: text.length })
  }

  let at = 0
  return findTextMatches(text, searched, options).map(({ start, end }) => {
    const range = document.createRange()
    while (pieces[at]!.end <= start) at += 1
    range.setStart(pieces[at]!.node, start - pieces[at]!.start)
    while (pieces[at]!.end < end) at += 1
    range.setEnd(pieces[at]!.node, end - pieces[at]!.start)
    return range
  })
}
