import { escapePattern } from '../../utils/escapePattern.ts'
import { foldLetters } from '../../utils/foldText.ts'
import { JOINED, moveTone, patternOf, TONED_PAIR, writeLetters } from '../../utils/searchPattern.ts'
import { toKatakana, toOtherWidths, toUsualWidths } from '../../utils/widths.ts'

/** Matches words and quoted phrases. The closing quote may be missing; a quote inside a word belongs to it. */
const TOKEN = /"([^"]*)"?|'([^']*)'?|(\S+)/g

/**
 * Splits a search into terms in lower case, all of which a text must contain: `deep "Neural Net"` gives "deep" and
 * "neural net".
 */
export function splitKeywordsToTerms(keywords: string): string[] {
  return [...keywords.matchAll(TOKEN)]
    .map(([, doubleQuoted, singleQuoted, word]) => (doubleQuoted ?? singleQuoted ?? word ?? '').trim())
    .filter(Boolean)
    .map(toLowerCase)
}

/** Turkish has a dotted and a dotless "i", each with its own capital; folding them lets "i" find all four. */
const toLowerCase = (term: string): string =>
  toUsualWidths(term)
    .normalize()
    .toLowerCase()
    .replaceAll(/i\u0307|ı/g, 'i')

// Keyboards lack the typographic apostrophes and the "œ" of printed texts, and some systems store a letter and its
// accents as separate characters.

/**
 * Regular expression that matches a term in all its spellings. A letter typed without an accent also matches accented
 * ones, but not vice versa.
 */
export const termPattern = (term: string): string =>
  writeLetters(term, (letter) => {
    if (/^['‘’ʼ]$/.test(letter)) return "['‘’ʼ]"
    if (isPlain(letter)) return patternOf(letter)
    const apart = letter.normalize('NFD')
    return apart === letter ? escapePattern(letter) : `(?:${letter}|${apart})`
  })

export const isPlain = (letter: string): boolean => foldLetters(letter) === letter.toLowerCase()

/**
 * The most common spellings of a term, to look up in the search index. Accents that the term lacks are not added here.
 */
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
    // As in "Schlossstraße".
    text.replace(/ss(?!.*ss)/, 'ß'),
    text.replaceAll(TONED_PAIR, moveTone),
  ])
  return [
    ...new Set(
      [...printed, toKatakana(plain)].flatMap((text) => [text, text.normalize('NFD'), toOtherWidths(text)]),
    ),
  ]
}
