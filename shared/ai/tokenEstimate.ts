const TOKENS_PER_LATIN = 1 / 4
const TOKENS_PER_OTHER = 0.8

/** Asked of a text without others, the engine knows the answer at once; to count them it has to look at each. */
const NOT_LATIN = /[^\0-\u02ff]/
const isLatin = (unit: number) => unit <= 0x2ff

/** Roughly how many tokens a text is: four letters of Latin script make one, other characters nearly one each. */
export function estimateTokenCount(text: string): number {
  if (!NOT_LATIN.test(text)) return Math.ceil(text.length * TOKENS_PER_LATIN)
  let others = 0
  for (let at = 0; at < text.length; at += 1) if (!isLatin(text.charCodeAt(at))) others += 1
  return Math.ceil((text.length - others) * TOKENS_PER_LATIN + others * TOKENS_PER_OTHER)
}

/** As much of the beginning as these tokens hold. */
export function sliceByTokens(text: string, tokens: number): string {
  let used = 0
  for (let at = 0; at < text.length; at += 1) {
    used += isLatin(text.charCodeAt(at)) ? TOKENS_PER_LATIN : TOKENS_PER_OTHER
    if (used > tokens) return text.slice(0, at).replace(/[\ud800-\udbff]$/, '')
  }
  return text
}
