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
 * The vowel signs of Hebrew and Arabic, which few people write, with the hamza above a letter and the line that makes words longer.
 * For a class of a regular expression.
 */
export const VOWEL_SIGNS = '\u0591-\u05BD\u05BF\u05C1\u05C2\u05C7\u0640\u064B-\u0655\u0670'
// oxlint-disable-next-line no-misleading-character-class -- each sign is meant by itself.
const MARKS = new RegExp(`[\u0300-\u036F${VOWEL_SIGNS}]`, 'g')

/**
 * A text as it is compared with what somebody has typed into a search: without letter case, accents and widths, so that
 * "muller" finds "Müller", "αθηνα" finds "Αθήνα" and "２０２７" finds "2027". Japanese type "のーと" on the way to "ノート".
 */
export const foldText = (text: string): string => toHiragana(foldLetters(text))

/** The same, but hiragana and katakana stay apart. */
export function foldLetters(text: string): string {
  const lower = text.toLowerCase()
  // Long lists are searched with every letter that is typed, and most of their texts need no more.
  if (!/[^\0-\x7f]/.test(lower)) return lower
  return (
    lower
      .normalize('NFKD')
      // Only these: the marks of other scripts make other letters.
      .replaceAll(MARKS, '')
      .replaceAll(/[ßςıđłøæœ‘’ʼ]/g, (letter) => OTHER_LETTERS[letter]!)
      .normalize()
  )
}
