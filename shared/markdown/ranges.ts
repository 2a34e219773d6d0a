export type TextRange = readonly [start: number, end: number]

/**
 * Fenced code, then code spans. A fence that is never closed runs to the end of the text, as it does while an answer
 * is still coming; a span ends with its paragraph.
 */
const CODE =
  /^[ \t>]*(?:(?:[-+*]|\d{1,9}[.)])[ \t]+)*(`{3,}(?=[^`\n]*$)|~{3,})[^\n]*(?:[^]*?\n[ \t>]*\1[`~]*[ \t]*$|[^]*)|(?<!`)(`+)(?!`)(?:(?!\n[ \t]*\n)[^])*?(?<!`)\2(?!`)/gm

let latest: { markdown: string; ranges: readonly TextRange[] } = { markdown: '', ranges: [] }

/** Where a Markdown text holds code, in order. Many ask for the same text one after the other. */
export function codeRanges(markdown: string): readonly TextRange[] {
  if (!markdown.includes('`') && !markdown.includes('~~~')) return []
  if (markdown !== latest.markdown) latest = { markdown, ranges: findRanges(markdown, CODE) }
  return latest.ranges
}

export const findRanges = (text: string, pattern: RegExp): TextRange[] =>
  Array.from(text.matchAll(pattern), ({ 0: found, index }) => [index, index + found.length])

/** Writes something else in place of the ranges, which stand in order; of two that overlap, the first counts. */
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

/** Blanks in place of the ranges, so that what is found in the result stands at the same place in the text. */
export const blankOut = (text: string, ranges: readonly TextRange[]): string =>
  replaceRanges(text, ranges, ({ length }) => ' '.repeat(length))
