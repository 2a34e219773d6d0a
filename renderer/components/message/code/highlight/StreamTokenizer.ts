import type { GrammarState, HighlighterCore, ThemedToken } from 'shiki/core'

import type { HighlightChunkResult } from './types'

/** Colours a text piece by piece. Only its last line, which may not be finished, is coloured again. */
export class StreamTokenizer {
  /** How much it has read. */
  length = 0
  private lastLine = ''
  private hasLastLine = false
  /** Where the grammar stands before the last line. */
  private state: GrammarState | undefined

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
    return { lines: [...finished, ...this.tokenize(this.lastLine)], recall }
  }

  private tokenize(text: string): ThemedToken[][] {
    const { lang, theme, state } = this
    return this.highlighter.codeToTokensBase(text, { lang, theme, grammarState: state })
  }
}
