import type { OutputExcerpt } from '@shared/data/message'

/** The first and the last lines of a text, each whole. Sizes are in characters. */
export function computeHeadTailExcerpt(text: string, headSize: number, tailSize: number): OutputExcerpt {
  const headEnd = headSize > 0 ? snapToLineBoundary(text, headSize, 'head') : 0
  const tailStart = tailSize > 0 ? snapToLineBoundary(text, text.length - tailSize, 'tail') : text.length
  return {
    head: text.slice(0, headEnd),
    tail: text.slice(tailStart),
    totalChars: text.length,
    totalLines: countLines(text),
  }
}

/** A head ends after its last whole line, a tail begins with a whole one; a text without lines is cut where it must. */
function snapToLineBoundary(text: string, position: number, part: 'head' | 'tail'): number {
  if (position <= 0) return 0
  if (position >= text.length) return text.length
  const lineBreak = part === 'head' ? text.lastIndexOf('\n', position) : text.indexOf('\n', position)
  return lineBreak < 0 ? position : lineBreak + 1
}

export function countLines(text: string): number {
  let lines = 1
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1)) lines += 1
  return lines
}
