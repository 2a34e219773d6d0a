/** Looks for a pattern in a document, line by line. */

interface GrepMatch {
  /** From 1. */
  line: number
  /** In the whole text. */
  charStart: number
  charEnd: number
  snippet: string
}
export interface GrepResult {
  /** Also those that are not given. */
  totalMatches: number
  matches: GrepMatch[]
}

const CONCEPT_GREP_MAX_LINE_CHARS = 10_000
const CONCEPT_GREP_SNIPPET_PAD = 80

export function scanConceptMatches(text: string, pattern: RegExp, limit: number): GrepResult {
  const result: GrepResult = { totalMatches: 0, matches: [] }
  let lineStart = 0
  for (const [index, line] of text.split('\n').entries()) {
    for (const { 0: found, index: at } of line.slice(0, CONCEPT_GREP_MAX_LINE_CHARS).matchAll(pattern)) {
      result.totalMatches += 1
      if (result.matches.length >= limit) continue
      const charStart = lineStart + at
      const charEnd = charStart + found.length
      const snippet = text.slice(
        Math.max(0, charStart - CONCEPT_GREP_SNIPPET_PAD),
        charEnd + CONCEPT_GREP_SNIPPET_PAD,
      )
      result.matches.push({ line: index + 1, charStart, charEnd, snippet })
    }
    lineStart += line.length + 1
  }
  return result
}
