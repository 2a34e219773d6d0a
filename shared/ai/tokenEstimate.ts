const TOKENS_PER_LATIN = 1 / 4
const TOKENS_PER_OTHER = 0.8

/**
 * Matches characters outside Latin script. Tested before counting, because the engine answers at once for text that it
 * stores as Latin-1.
 */
const NOT_LATIN = /[^\0-\u02ff]/
const isLatin = (unit: number) => unit <= 0x2ff

/** Estimates the tokens of a text: a character of Latin script counts a quarter, any other nearly one. */
export function estimateTokenCount(text: string): number {
  if (!NOT_LATIN.test(text)) return Math.ceil(text.length * TOKENS_PER_LATIN)
  let others = 0
  for (let at = 0; at < text.length; at += 1) if (!isLatin(text.charCodeAt(at))) others += 1
  return Math.ceil((text.length - others) * TOKENS_PER_LATIN + others * TOKENS_PER_OTHER)
}

/** The longest beginning of a text that fits into the estimated number of tokens. */
export function sliceByTokens(text: string, tokens: number): string {
  let used = 0
  for (let at = 0; at < text.length; at += 1) {
    used += isLatin(text.charCodeAt(at)) ? TOKENS_PER_LATIN : TOKENS_PER_OTHER
    if (used > tokens) return text.slice(0, at).replace(/[\ud800-\udbff]$/, '')
  }
  return text
}
