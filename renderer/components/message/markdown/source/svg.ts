import { blankOut, codeRanges, findRanges } from './ranges'

/** Markdown ends a piece of HTML at the first empty line, and drawings are often written with some. Code keeps them. */
export function removeSvgEmptyLines(text: string): string {
  if (!text.includes('</svg>')) return text
  const drawings = findRanges(blankOut(text, codeRanges(text)), /<svg[^]*?<\/svg>/g)
  let result = ''
  let position = 0
  for (const [start, end] of drawings) {
    const svg = text.slice(start, end)
    result += text.slice(position, start) + svg.replace(/^[^\S\n]*\n/gm, '').replace(/\n[^\S\n]*$/, '')
    position = end
  }
  return result + text.slice(position)
}
