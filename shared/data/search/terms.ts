import { escapePattern } from '../../utils/escapePattern.ts'
import { foldLetters } from '../../utils/foldText.ts'
import { JOINED, moveTone, patternOf, TONED_PAIR, writeLetters } from '../../utils/searchPattern.ts'
import { toKatakana, toOtherWidths, toUsualWidths } from '../../utils/widths.ts'

/** Phrases stand in quotes, whose closing one may be missing; a quote inside a word is part of it. */
const TOKEN = /"([^"]*)"?|'([^']*)'?|(\S+)/g

/** What a text must contain to be found, in lower case: `deep "Neural Net"` asks for "deep" and "neural net". */
export function splitKeywordsToTerms(keywords: string): string[] {
  return [...keywords.matchAll(TOKEN)]
    .map(([, doubleQuoted, singleQuoted, word]) => (doubleQuoted ?? singleQuoted ?? word ?? '').trim())
    .filter(Boolean)
    .map(toLowerCase)
}

/** Turkish has an "i" with a dot and one without, each with a capital of its own: "i" finds all four. */
const toLowerCase = (term: string): string =>
  toUsualWidths(term)
    .normalize()
    .toLowerCase()
    .replaceAll(/i\u0307|ı/g, 'i')

// Keyboards have neither the apostrophes nor the "œ" of printed texts, and some systems write a letter and its accents as
// signs of their own.

/** A pattern for a term, however a text writes it. A letter typed without its accent finds it with any, not the other way round. */
export const termPattern = (term: string): string =>
  writeLetters(term, (letter) => {
    if (/^['‘’ʼ]$/.test(letter)) return "['‘’ʼ]"
    if (isPlain(letter)) return patternOf(letter)
    const apart = letter.normalize('NFD')
    return apart === letter ? escapePattern(letter) : `(?:${letter}|${apart})`
  })

export const isPlain = (letter: string): boolean => foldLetters(letter) === letter.toLowerCase()

/** The ways in which texts write a term mostly, apart from accents that it lacks. */
export function spellingsOfTerm(term: string): string[] {
  const pairs = Object.entries(JOINED)
  const letters = pairs.reduce(
    (text, [apart, one]) => text.replaceAll(one, apart),
    term.toLowerCase().normalize(),
  )
  const plain = letters.replaceAll(/[‘’ʼ]/g, "'")
  const printed = [plain, plain.replaceAll("'", '’')].flatMap((text) => [
    text,
    ...pairs.map(([apart, one]) => text.replaceAll(apart, one)),
    // Such as "Schlossstraße".
    text.replace(/ss(?!.*ss)/, 'ß'),
    text.replaceAll(TONED_PAIR, moveTone),
  ])
  return [
    ...new Set(
      [...printed, toKatakana(plain)].flatMap((text) => [text, text.normalize('NFD'), toOtherWidths(text)]),
    ),
  ]
}
