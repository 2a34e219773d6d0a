import type { GrammarState, HighlighterCore, ThemedToken } from 'shiki/core'

import type { HighlightChunkResult, TokenLine } from './types'

/** A line that takes longer keeps the colours that it has by then. */
const LINE_LIMIT_MS = 3000

/**
 * Programs and data that are packed into one line have ten thousands, each an element, and would hold up the window. What
 * follows has no colours.
 */
const MOST_RUNS = 5000

/** Colours a text piece by piece. Only its last line, which may not be finished, is coloured again. */
export class StreamTokenizer {
  /** How much it has read. */
  length = 0
  private lastLine = ''
  private hasLastLine = false
  /** Where the grammar stands before the last line. */
  private state: GrammarState | undefined
  /** It has lines that take too long by themselves. */
  private isSlow = false

  constructor(
    private readonly highlighter: HighlighterCore,
    private readonly lang: string,
    private readonly theme: string,
  ) {}

  append(chunk: string): HighlightChunkResult {
    const text = this.lastLine + chunk
    const recall = this.hasLastLine ? 1 : 0
    const end = text.lastIndexOf('\n')
    const finished = end < 0 ? [] : this.tokenize(text.slice(0, end))
    if (end >= 0) this.state = this.highlighter.getLastGrammarState(finished) ?? this.state
    this.lastLine = text.slice(end + 1)
    this.hasLastLine = true
    this.length += chunk.length
    return { lines: [...finished, ...this.tokenize(this.lastLine)].map(mergeRuns), recall }
  }

  private tokenize(text: string): ThemedToken[][] {
    const { lang, theme, state } = this
    const options = { lang, theme, grammarState: state, tokenizeTimeLimit: LINE_LIMIT_MS }
    const read = () => {
      const start = Date.now()
      const tokens = this.highlighter.codeToTokensBase(text, options)
      return { tokens, isLate: Date.now() - start > LINE_LIMIT_MS }
    }
    const first = read()
    if (!first.isLate || this.isSlow) return first.tokens
    // A grammar is prepared while it reads what is new to it, which on a busy machine uses up the time of the line.
    const second = read()
    this.isSlow = second.isLate
    return second.tokens
  }
}

/** Neighbours that look alike become one, and blanks belong to either: every run is an element in the page. */
function mergeRuns(tokens: TokenLine): TokenLine {
  const runs: TokenLine = []
  for (const { content, color, fontStyle } of tokens) {
    const last = runs.at(-1)
    if (last && !last.content.trim())
      Object.assign(last, { content: last.content + content, color, fontStyle })
    else if (last && (!content.trim() || (last.color === color && last.fontStyle === fontStyle)))
      last.content += content
    else if (runs.length < MOST_RUNS) runs.push({ content, color, fontStyle })
    else if (runs.length === MOST_RUNS) runs.push({ content })
    else last!.content += content
  }
  return runs
}
