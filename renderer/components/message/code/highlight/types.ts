import type { LanguageRegistration, ThemedToken, ThemeRegistration } from 'shiki/core'

/** The coloured runs of one line of code. Together they hold the line's text. */
export type TokenLine = Pick<ThemedToken, 'content' | 'color' | 'fontStyle'>[]

/** What turns the lines that a caller has into those of its new text. */
export interface HighlightChunkResult {
  /** Come at the end. */
  lines: TokenLine[]
  /** How many lines go from the end before that; -1: all of them. */
  recall: number
}

export interface HighlightRequest {
  callerId: string
  language: string
  theme: string
  /** How much of the text has been read before; 0 begins anew. */
  start: number
  chunk: string
}

/** Grammars and themes come from the page, so that they are built in once. */
export type WorkerRequest = { id: number } & (
  | { type: 'init' }
  | { type: 'load'; languages: LanguageRegistration[]; themes: ThemeRegistration[] }
  | ({ type: 'highlight' } & HighlightRequest)
  | { type: 'cleanup'; callerId: string }
)

export type WorkerAnswer =
  | { id: number; type: 'result'; result: HighlightChunkResult | undefined }
  | { id: number; type: 'error'; error: string }

export function applyHighlight(
  lines: readonly TokenLine[],
  { lines: added, recall }: HighlightChunkResult,
): TokenLine[] {
  return recall < 0 ? added : [...lines.slice(0, Math.max(0, lines.length - recall)), ...added]
}
