/**
 * Chinese, Japanese and their like write no blanks between words, so their texts are indexed as pairs of signs, and
 * asked for in the same way. Korean has blanks, but its words change at their ends; pairs find them all the same.
 */
const UNSEGMENTED_SCRIPTS = ['Han', 'Hiragana', 'Katakana', 'Hangul', 'Thai', 'Lao', 'Khmer', 'Myanmar']
  .map((script) => String.raw`\p{scx=${script}}`)
  .join('')
const UNSEGMENTED = new RegExp(`(?:(?=[\\p{L}\\p{M}\\p{N}])[${UNSEGMENTED_SCRIPTS}])+`, 'gu')
const WORD = /[\p{L}\p{N}\p{M}\p{Co}]+/gu

/** What of a long question is asked for. */
const MAX_MATCH_TERMS = 64

/** A text as the full-text index takes it. The last sign of a run stands by itself, too, so that it can be asked for. */
export const toIndexText = (text: string): string =>
  text
    .normalize('NFKC')
    .replace(UNSEGMENTED, (run) => ` ${[...pairsOf(run), Array.from(run).at(-1)].join(' ')} `)

export interface QueryTerm {
  text: string
  /** A single sign begins the pairs that it stands in. */
  isPrefix: boolean
}

/** The words of a question, each once; empty for one without letters and digits. */
export function extractMatchTerms(query: string): QueryTerm[] {
  const terms = new Map<string, QueryTerm>()
  const add = (text: string, isPrefix = false) => {
    if (!terms.has(text)) terms.set(text, { text, isPrefix })
  }
  for (const [token] of query.normalize('NFKC').toLowerCase().matchAll(WORD)) {
    let end = 0
    for (const { 0: run, index } of token.matchAll(UNSEGMENTED)) {
      if (index > end) add(token.slice(end, index))
      end = index + run.length
      const signs = Array.from(run)
      if (signs.length === 1) add(run, true)
      else for (const pair of pairsOf(run)) add(pair)
    }
    if (end < token.length) add(token.slice(end))
  }
  return [...terms.values()].slice(0, MAX_MATCH_TERMS)
}

/** Of letters, digits and marks alone, so that quotes are all it takes. */
export const toFtsMatchQuery = (terms: readonly QueryTerm[]): string =>
  terms.map(({ text, isPrefix }) => `"${text}"${isPrefix ? '*' : ''}`).join(' OR ')

/** What is left of a question that the full-text index can't serve, such as "->". */
export const extractFtsTokens = (query: string): string[] => query.trim().split(/\s+/).filter(Boolean)

/** Anywhere in the text; with the backslash as escape character. */
export const toFtsLikePattern = (term: string): string => `%${term.replace(/[\\%_]/g, String.raw`\$&`)}%`

function pairsOf(run: string): string[] {
  const signs = Array.from(run)
  return signs.slice(1).map((sign, index) => signs[index]! + sign)
}
