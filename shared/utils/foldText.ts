import { toHiragana } from './widths.ts'

const OTHER_LETTERS: Record<string, string> = {
  ß: 'ss',
  ς: 'σ',
  ı: 'i',
  đ: 'd',
  ł: 'l',
  ø: 'o',
  æ: 'ae',
  œ: 'oe',
  '‘': "'",
  '’': "'",
  ʼ: "'",
}

/**
 * Vowel marks of Hebrew and Arabic, which are rarely typed, the combining hamza, and the tatweel, which only stretches
 * words. For a character class of a regular expression.
 */
export const VOWEL_SIGNS = '\u0591-\u05BD\u05BF\u05C1\u05C2\u05C7\u0640\u064B-\u0655\u0670'
// oxlint-disable-next-line no-misleading-character-class -- each sign is meant by itself.
const MARKS = new RegExp(`[\u0300-\u036F${VOWEL_SIGNS}]`, 'g')

/**
 * Normalises a text for searching: without letter case, accents and character widths, so that "muller" finds "Müller",
 * "αθηνα" finds "Αθήνα" and "２０２７" finds "2027". Katakana become hiragana, because Japanese users type "のーと" on the way
 * to "ノート".
 */
export const foldText = (text: string): string => toHiragana(foldLetters(text))

/** Like `foldText`, but hiragana and katakana stay distinct. */
export function foldLetters(text: string): string {
  const lower = text.toLowerCase()
  // Long lists are searched at every keystroke, and most of their texts need no more.
  if (!/[^\0-\x7f]/.test(lower)) return lower
  return (
    lower
      .normalize('NFKD')
      // Only these marks: in other scripts, marks make different letters.
      .replaceAll(MARKS, '')
      .replaceAll(/[ßςıđłøæœ‘’ʼ]/g, (letter) => OTHER_LETTERS[letter]!)
      .normalize()
  )
}
