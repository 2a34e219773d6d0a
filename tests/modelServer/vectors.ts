/** A vector of length 1; texts that share words lie close together. */
export function embed(text: string, dimensions = 64): number[] {
  const vector = Array.from({ length: dimensions }, () => 0)
  for (const word of words(text)) vector[hash(word) % dimensions]! += 1
  const length = Math.hypot(...vector) || 1
  return vector.map((value) => value / length)
}

/** Best first, by the share of the query's words that a document holds. */
export function rank(query: string, documents: string[]): { index: number; relevance_score: number }[] {
  const wanted = [...new Set(words(query))]
  return documents
    .map((document, index) => {
      const held = words(document)
      const found = wanted.filter((word) => held.includes(word)).length
      return { index, relevance_score: found / (wanted.length || 1) }
    })
    .sort((a, b) => b.relevance_score - a.relevance_score)
}

/** Chinese and Japanese have no blanks between words, so pairs of signs stand for them. */
const words = (text: string): string[] =>
  (text.toLowerCase().match(/[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}]+|[\p{L}\p{N}]+/gu) ?? []).flatMap((word) =>
    UNSEGMENTED.test(word) && word.length > 1
      ? Array.from({ length: word.length - 1 }, (_, at) => word.slice(at, at + 2))
      : word,
  )
const UNSEGMENTED = /[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}]/u

const hash = (word: string) => {
  let value = 7
  for (const char of word) value = (value * 31 + char.codePointAt(0)!) % 1_000_003
  return value
}
