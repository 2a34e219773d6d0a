import { blankOut, codeRanges, findRanges, replaceRanges, type TextRange } from './ranges.ts'

/**
 * Escapes markup where a paragraph has more than people ever write. Small models fall into loops, and the parser takes
 * minutes for ten thousand unclosed brackets.
 */

/** Most marks in a paragraph; ordinary ones have up to a thousand. */
const MOST_MARKS = 2000
const MOST_LEVELS = 20

const MARKS = /[*_[\]]|~~/g
const DISPLAYED = /\$\$[^$]+\$\$/g
/** The beginning of a line that starts a new block instead of continuing the paragraph above. */
const BEGINS_BLOCK = /^[ \t>]*(?:$|[-+*][ \t]|\d{1,9}[.)][ \t]|#{1,6}[ \t]|\||:?-+:?[ \t]*\|)/
/** Lists and quotes that are nested too deeply; a line of only dashes or asterisks is a horizontal rule. */
const TOO_DEEP = new RegExp(
  String.raw`^(?![ \t]*([-*_])(?:[ \t]*\1){2,}[ \t]*$)(?:[ \t]*(?:>|(?:[-+*]|\d{1,9}[.)])(?=[ \t]))){${MOST_LEVELS}}[ \t]*\d*(?=[->+*.)])`,
  'gm',
)
/** More combining marks on one letter than any language has; they would cover the lines around it. */
const ACCENTS = /(\p{M}{50})\p{M}+/gu
/** Long runs of characters that could end a URL: for each of them the parser scans all that follow. */
const SIGNS = /[!"&'),.:;<?\]*_~]{1000}(?=\S)/g

export function limitMarks(text: string): string {
  const calm = divideSigns(text.replace(ACCENTS, '$1'))
  if (count(calm, MARKS) <= MOST_MARKS && calm.search(TOO_DEEP) < 0) return calm
  const withoutCode = blankOut(calm, codeRanges(calm))
  const searched = blankOut(withoutCode, findRanges(withoutCode, DISPLAYED))
  const places = [
    ...findRanges(searched, TOO_DEEP).map(([, end]) => end),
    ...findHeavyBlocks(searched).flatMap(([start, end]) =>
      findPlainMarks(searched.slice(start, end)).map((at) => start + at),
    ),
  ]
  const inOrder = places.toSorted((a, b) => a - b).map((at): TextRange => [at, at + 1])
  return replaceRanges(calm, inOrder, (mark, index) => `${gapAt(index + 1)}\\${mark}`)
}

function divideSigns(text: string): string {
  if (text.search(SIGNS) < 0) return text
  return replaceRanges(text, findRanges(blankOut(text, codeRanges(text)), SIGNS), (signs) => `${signs} `)
}

/**
 * Inserts a space now and then, because the browser would shape the whole word again for each of its lines; and a new
 * paragraph, because the parser scans a whole one for each mark in it.
 */
const gapAt = (count: number): string => (count % 500 === 0 ? '\n\n' : count % 100 === 0 ? ' ' : '')

const count = (text: string, pattern: RegExp): number => text.match(pattern)?.length ?? 0

/** Ranges of the paragraphs, list items and table rows with too many marks. */
function findHeavyBlocks(text: string): TextRange[] {
  const blocks: TextRange[] = []
  let start = 0
  let marks = 0
  let isTable = false
  const close = (end: number) => {
    if (marks > MOST_MARKS) blocks.push([start, end])
    start = end
    marks = 0
  }
  for (let at = 0; at < text.length;) {
    const end = text.indexOf('\n', at) + 1 || text.length
    const line = text.slice(at, end)
    const beginsBlock = BEGINS_BLOCK.test(line.trimEnd())
    isTable = beginsBlock ? /-[ \t]*\|/.test(line) || (isTable && line.includes('|')) : isTable
    if (beginsBlock || isTable) close(at)
    marks += count(line, MARKS)
    at = end
  }
  close(text.length)
  return blocks
}

/**
 * Positions of marks that are neither escaped nor within a tag. Opening brackets are left out: they do nothing without
 * a closing one, and escaped they would look like the beginning of a formula.
 */
const findPlainMarks = (text: string): number[] =>
  Array.from(text.matchAll(/\\[^]|<[^<>]*>|~~|[*_\]]/g)).flatMap(({ 0: found, index }) =>
    /^[\\<]/.test(found) ? [] : [index],
  )
