import { splitSentences } from '@shared/utils/splitSentences'

/** What matters in a text to somebody who has asked or read something. */
interface Sentence {
  start: number
  end: number
}

const words = new Intl.Segmenter(undefined, { granularity: 'word' })

/** "covers" is "covered". Words of one or two letters mean little, but numbers and single characters do. */
const wordsOf = (text: string): Set<string> =>
  new Set(
    Array.from(words.segment(text))
      .filter(({ segment, isWordLike }) => isWordLike && !/^[a-z]{1,2}$/i.test(segment))
      .map(({ segment }) => segment.toLowerCase().replace(/^([a-zà-ɏ]{5})[a-zà-ɏ]+$/, '$1')),
  )

/** The sentence that shares the most with what was asked or said; a word counts the more the fewer sentences have it. */
export function findBestSentence(text: string, wanted: string): Sentence | undefined {
  const asked = wordsOf(wanted)
  if (asked.size === 0) return undefined
  const found = splitSentences(text).map(({ index, segment }) => ({
    start: index + segment.length - segment.trimStart().length,
    end: index + segment.trimEnd().length,
    shared: [...wordsOf(segment)].filter((word) => asked.has(word)),
  }))
  const counts = new Map<string, number>()
  for (const word of found.flatMap(({ shared }) => shared)) counts.set(word, (counts.get(word) ?? 0) + 1)
  // Words such as "the" stand everywhere and find nothing.
  const isCommon = (count: number) => count > Math.max(1, found.length / 3)
  const scoreOf = (shared: readonly string[]) =>
    shared.reduce((score, word) => {
      const count = counts.get(word)!
      return isCommon(count) ? score : score + 1 / count
    }, 0)
  let best: (Sentence & { score: number }) | undefined
  for (const { start, end, shared } of found) {
    const score = scoreOf(shared)
    if (score > (best?.score ?? 0)) best = { start, end, score }
  }
  return best && { start: best.start, end: best.end }
}

/** Where to begin to read: with the sentence before it, unless that has more than `most` letters; 0 when that is near anyway. */
export function findReadingStart(text: string, { start }: Sentence, most: number): number {
  if (start < most * 0.75) return 0
  const before = splitSentences(text.slice(Math.max(0, start - 400), start)).at(-1)
  const from = start - (before?.segment.length ?? 0)
  return start - from < most ? from : start
}
