import { blankOut, codeRanges, findRanges, replaceRanges } from '@shared/markdown/ranges'

const END = '</svg>'

/** Markdown ends a piece of HTML at the first empty line, and drawings are often written with some. Code keeps them. */
export function removeSvgEmptyLines(text: string): string {
  if (!text.includes(END)) return text
  const prose = blankOut(text, codeRanges(text))
  // Beyond the last end, each beginning would be followed to the end of the text.
  const drawings = findRanges(prose.slice(0, prose.lastIndexOf(END) + END.length), /<svg[^]*?<\/svg>/g)
  return replaceRanges(text, drawings, (svg) => svg.replace(/^[^\S\n]*\n/gm, '').replace(/\n[^\S\n]*$/, ''))
}
