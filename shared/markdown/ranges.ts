export type TextRange = readonly [start: number, end: number]

/**
 * Fenced code, then code spans. An unclosed fence extends to the end of the text, as it does while an answer is
 * streamed; a span ends with its paragraph.
 */
const CODE =
  /^[ \t>]*(?:(?:[-+*]|\d{1,9}[.)])[ \t]+)*(`{3,}(?=[^`\n]*$)|~{3,})[^\n]*(?:[^]*?\n[ \t>]*\1[`~]*[ \t]*$|[^]*)|(?<!`)(`+)(?!`)(?:(?!\n[ \t]*\n)[^])*?(?<!`)\2(?!`)/gm

let latest: { markdown: string; ranges: readonly TextRange[] } = { markdown: '', ranges: [] }

/**
 * Ranges of the code in a Markdown text, in order. The latest result is cached, because several callers need the same
 * text in turn.
 */
export function codeRanges(markdown: string): readonly TextRange[] {
  if (!MAY_HAVE_CODE.test(markdown)) return []
  if (markdown !== latest.markdown) latest = { markdown, ranges: findCode(markdown) }
  return latest.ranges
}

const MAY_HAVE_CODE = /`|~~~|^(?: {4}|\t)/m

function findCode(text: string): readonly TextRange[] {
  const marked = findRanges(text, CODE)
  const indented = HAS_INDENTED.test(text) ? findIndented(text, marked) : []
  if (indented.length === 0) return marked
  let last = 0
  return [...marked, ...indented]
    .toSorted(([a], [b]) => a - b)
    .filter(([start, end]) => {
      const isApart = start >= last
      if (isApart) last = end
      return isApart
    })
}

const HAS_INDENTED = /(?:^|\n[ \t\r]*\n)(?: {4}|\t)/
const LINE = /^.*\S.*$/gm
const INDENT = /^(?: {4}|\t)/
const ITEM = /^[ \t]*(?:(?:[-+*]|\d{1,9}[.)])[ \t]|\[\^[^\]]+\]:)/

/**
 * Finds indented code: lines with four spaces after an empty line, but not where a list item or a footnote continues.
 */
function findIndented(text: string, marked: readonly TextRange[]): TextRange[] {
  const found: TextRange[] = []
  let next = 0
  let end = -1
  let isInItem = false
  let isCode = false
  for (const [start, lineEnd] of findRanges(text, LINE)) {
    const line = text.slice(start, lineEnd)
    const isBelowGap = end < 0 || /\n[^\n]*\n/.test(text.slice(end, start))
    end = lineEnd
    while (next < marked.length && marked[next]![1] <= start) next += 1
    if (next < marked.length && marked[next]![0] < start) continue
    if (isBelowGap && /^\S/.test(line)) isInItem = false
    const goesOn: boolean = isCode
    isCode = INDENT.test(line) && !isInItem && (goesOn || isBelowGap)
    if (isCode) found.push([goesOn ? found.pop()![0] : start, lineEnd])
    else if (ITEM.test(line)) isInItem = true
  }
  return found
}

export const findRanges = (text: string, pattern: RegExp): TextRange[] =>
  Array.from(text.matchAll(pattern), ({ 0: found, index }) => [index, index + found.length])

/** Replaces ranges of a text, which must be in order; of two that overlap, only the first. */
export function replaceRanges(
  text: string,
  ranges: readonly TextRange[],
  replace: (found: string, index: number) => string,
): string {
  let result = ''
  let position = 0
  for (const [index, [start, end]] of ranges.entries()) {
    if (start < position) continue
    result += text.slice(position, start) + replace(text.slice(start, end), index)
    position = end
  }
  return result + text.slice(position)
}

/** Replaces ranges by spaces, so that positions in the result are also positions in the text. */
export const blankOut = (text: string, ranges: readonly TextRange[]): string =>
  replaceRanges(text, ranges, ({ length }) => ' '.repeat(length))

/** Replaces all matches of the patterns outside of code. */
export function replaceOutsideCode(
  text: string,
  patterns: readonly RegExp[],
  write: (found: string) => string,
): string {
  const present = patterns.filter((pattern) => text.search(pattern) >= 0)
  if (present.length === 0) return text
  const searched = blankOut(text, codeRanges(text))
  const places = present.flatMap((pattern) => findRanges(searched, pattern))
  return replaceRanges(
    text,
    places.toSorted((a, b) => a[0] - b[0]),
    write,
  )
}
