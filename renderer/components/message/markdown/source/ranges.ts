export type TextRange = readonly [start: number, end: number]

/**
 * Fenced code, then code spans. A fence that is never closed runs to the end of the text, as it does while an answer
 * is still coming; a span ends with its paragraph.
 */
const CODE =
  /^[ \t>]*(?:(?:[-+*]|\d{1,9}[.)])[ \t]+)*(`{3,}(?=[^`\n]*$)|~{3,})[^\n]*(?:[^]*?\n[ \t>]*\1[`~]*[ \t]*$|[^]*)|(?<!`)(`+)(?!`)(?:(?!\n[ \t]*\n)[^])*?(?<!`)\2(?!`)/gm

/** Where a Markdown text holds code, in order. */
export const codeRanges = (markdown: string): TextRange[] =>
  markdown.includes('`') || markdown.includes('~~~') ? findRanges(markdown, CODE) : []

export const findRanges = (text: string, pattern: RegExp): TextRange[] =>
  Array.from(text.matchAll(pattern), ({ 0: found, index }) => [index, index + found.length])

/** Blanks in place of the ranges, so that what is found in the result stands at the same place in the text. */
export function blankOut(text: string, ranges: readonly TextRange[]): string {
  let result = ''
  let position = 0
  for (const [start, end] of ranges) {
    result += text.slice(position, start) + ' '.repeat(end - start)
    position = end
  }
  return result + text.slice(position)
}
