import { blankOut, codeRanges, replaceRanges, type TextRange } from './ranges.ts'

const POINT = String.raw`(?:[a-z]|[ivx]{2,4})[.)]|\((?:[a-z]|[ivx]{2,4})\)`
const HAS_POINT = new RegExp(String.raw`\S *\n {2,}(?:${POINT}) `, 'i')
const LINE = new RegExp(String.raw`^( *)((?:[-+*]|\d{1,9}[.)]) +)?(${POINT} )?.*`, 'gim')

/** "i. leaf" stands further in than the "a. Name two parts:" above it. By the letter all lines of a text begin below each other. */
export function keepDepths(text: string): string {
  if (!HAS_POINT.test(text)) return text
  const depths: TextRange[] = []
  /** Where the lines of the text begin. */
  let edge: number | undefined
  for (const { 0: line, 1: blanks = '', 2: mark = '', 3: point, index } of blankOut(
    text,
    codeRanges(text),
  ).matchAll(LINE)) {
    if (!line.trim()) edge = undefined
    else if (edge === undefined || mark) edge = blanks.length + mark.length
    else if (point && blanks.length > edge + 1) depths.push([index + edge, index + blanks.length])
  }
  return replaceRanges(text, depths, ({ length }) => '\u00A0'.repeat(length))
}
