import { termPattern } from '@shared/data/search'
import { formulaRanges } from '@shared/markdown/dollars'
import { withoutSourceMarks } from '@shared/markdown/sourceMarks'

const SEARCH_SNIPPET_MAX_LINE_LENGTH = 160
const SEARCH_SNIPPET_LINE_FRAGMENT_RADIUS = 24
const SEARCH_SNIPPET_MAX_LINE_FRAGMENTS = 3
const MAX_LINES = 3

/** Finds a term anywhere, in any letter case. */
export const toPattern = (term: string): RegExp => new RegExp(termPattern(term), 'giu')

const matches = (text: string, pattern: RegExp): boolean => text.search(pattern) !== -1

/** `[text](address "title")`, also of a picture. An address has a sign that tells it from a call in code. */
const LINK = /!?\[([^\][]*)\]\((?=[^\s)]*[/:.#])(?:[^\s()]|\([^\s()]*\))*(?:\s+"[^"\n]*")?\)/g

/** A conversation that a message refers to: the model gets its end, the reader sees its name. */
const REFERENCE =
  /<referenced-conversation type="\w+" name="([^"\n]*)">[^]*?(?:<\/referenced-conversation>|$)/g

/** Nobody sees the addresses behind links and the ids of sources. */
const withoutUnseen = (markdown: string): string =>
  withoutSourceMarks(markdown.replaceAll(REFERENCE, '$1')).replaceAll(LINK, '$1')

/** Whether a reader of a Markdown text can see every term. */
export function holdsAll(markdown: string, patterns: readonly RegExp[]): boolean {
  const readable = withoutUnseen(markdown)
  return patterns.every((pattern) => matches(readable, pattern))
}

/** The first of those lines of a text that hold most of what was searched, shortened to where its rarest words stand. */
export function buildSnippet(text: string, patterns: readonly RegExp[]): string {
  const lines = withoutUnseen(text)
    .split('\n')
    .map((line) => ({ line, found: patterns.filter((pattern) => matches(line, pattern)) }))
  const most = Math.max(1, ...lines.map(({ found }) => found.length))
  return lines
    .filter(({ found }) => found.length === most)
    .slice(0, MAX_LINES)
    .map(({ line, found }) => buildLineSnippet(line.trim(), findRarest(line, found)))
    .join('\n')
}

/** A word such as "in" is everywhere, and would show none of the others. */
function findRarest(line: string, patterns: readonly RegExp[]): readonly RegExp[] {
  const counts = patterns.map((pattern) => [...line.matchAll(pattern)].length)
  const least = Math.min(...counts)
  return patterns.filter((_, index) => counts[index] === least)
}

/** A short line whole, of a long one the places that match, each with what stands around it. */
export function buildLineSnippet(line: string, patterns: readonly RegExp[]): string {
  if (line.length <= SEARCH_SNIPPET_MAX_LINE_LENGTH) return line
  const ranges = mergeRanges(
    patterns
      .flatMap((pattern) => [...line.matchAll(pattern)])
      .map(({ index, 0: { length } }) => ({
        start: Math.max(0, index - SEARCH_SNIPPET_LINE_FRAGMENT_RADIUS),
        end: Math.min(line.length, index + length + SEARCH_SNIPPET_LINE_FRAGMENT_RADIUS),
      }))
      .map(aroundFormulas(line)),
  )
  const kept = ranges.slice(0, SEARCH_SNIPPET_MAX_LINE_FRAGMENTS)
  if (kept.length === 0) return cut(line)
  const snippet = [
    kept[0]!.start > 0 && '...',
    kept.map(({ start, end }) => wholeCharacters(line.slice(start, end))).join(' ... '),
    kept.at(-1)!.end < line.length && '...',
    ranges.length > kept.length && '...',
  ]
  return cut(snippet.filter(Boolean).join(''))
}

interface Range {
  start: number
  end: number
}

function mergeRanges(ranges: Range[]): Range[] {
  const merged: Range[] = []
  for (const range of ranges.toSorted((a, b) => a.start - b.start)) {
    const last = merged.at(-1)
    if (last && range.start <= last.end) last.end = Math.max(last.end, range.end)
    else merged.push({ ...range })
  }
  return merged
}

/** Nobody can read the half of a formula. */
function aroundFormulas(line: string): (range: Range) => Range {
  const formulas = formulaRanges(line)
  const around = (at: number) => formulas.find(([start, end]) => start < at && at < end)
  return ({ start, end }) => ({ start: around(start)?.[0] ?? start, end: around(end)?.[1] ?? end })
}

const cut = (text: string): string =>
  text.length <= SEARCH_SNIPPET_MAX_LINE_LENGTH
    ? text
    : `${wholeCharacters(text.slice(0, SEARCH_SNIPPET_MAX_LINE_LENGTH))}...`

/** Without the halves of characters that a cut leaves at the ends. */
const wholeCharacters = (text: string): string => text.replace(/^[\uDC00-\uDFFF]|[\uD800-\uDBFF]$/g, '')
