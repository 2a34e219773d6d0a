import { blankOut, codeRanges, findRanges, replaceRanges } from './ranges'

/** Markdown ends a piece of HTML at the first empty line, and drawings are often written with some. Code keeps them. */
export function removeSvgEmptyLines(text: string): string {
  if (!text.includes('</svg>')) return text
  const drawings = findRanges(blankOut(text, codeRanges(text)), /<svg[^]*?<\/svg>/g)
  return replaceRanges(text, drawings, (svg) => svg.replace(/^[^\S\n]*\n/gm, '').replace(/\n[^\S\n]*$/, ''))
}
