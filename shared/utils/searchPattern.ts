import { escapePattern } from './escapePattern.ts'
import { foldLetters, foldText, VOWEL_SIGNS } from './foldText.ts'
import { toKatakana, toOtherWidths, toUsualWidths } from './widths.ts'

/**
 * Code points of accented Latin, Greek and Cyrillic letters, Arabic ones with a hamza, apostrophes, and superscripts
 * and subscripts.
 */
const ACCENTED = [
  [0xc0, 0x24f],
  [0x370, 0x45f],
  [0x622, 0x626],
  [0x1e00, 0x1fff],
  [0x2bc, 0x2bc],
  [0x2018, 0x2019],
  // Superscripts and subscripts, as in m³ and CO₂.
  [0xb2, 0xb3],
  [0xb9, 0xb9],
  [0x2070, 0x209c],
] as const

let accented: ReadonlyMap<string, string> | undefined

/** Accented letters by their plain letter. */
function listAccented(): ReadonlyMap<string, string> {
  const found = new Map<string, string>()
  for (const [first, last] of ACCENTED) {
    for (let code = first; code <= last; code += 1) {
      const letter = String.fromCharCode(code)
      const plain = foldLetters(letter)
      if (plain.length === 1 && plain !== letter) found.set(plain, (found.get(plain) ?? '') + letter)
    }
  }
  return found
}

/** Pairs of letters that printed texts write as one, which some keyboards lack, such as the Swiss. */
export const JOINED: Record<string, string> = { oe: 'œ', ae: 'æ', ss: 'ß' }

/**
 * Vietnamese vowel pairs, whose tone mark may be on either letter: "hóa" and "hoá", "khỏe" and "khoẻ", "thủy" and
 * "thuỷ".
 */
export const TONED_PAIR = /[òóỏõọ][ae]|o[àáảãạèéẻẽẹ]|[ùúủũụ]y|u[ỳýỷỹỵ]/giu
export function moveTone(pair: string): string {
  const [first, second, third] = pair.normalize('NFD')
  return `${first}${third}${second}`.normalize()
}

/** Combining accents: some keyboards and systems store a letter and its accents as separate characters. */
const ACCENTS = '[\u0300-\u036F]*'
const VOWELS = `[${VOWEL_SIGNS}]*`
const ACCENT = /[\u0300-\u036F]/
/** Non-breaking and thin spaces in numbers and before French punctuation; nobody types them. */
const FIXED_BLANKS = ['\u00A0', '\u2009', '\u202F']
const isVowelSign = (sign: string): boolean => new RegExp(`^${VOWELS}$`).test(sign)

/**
 * Regular expression that finds a text whatever the width of its characters. Letters typed without an accent also match
 * accented ones. Typed accents must match: to Vietnamese, "thuốc" and "thuộc" are entirely different words.
 */
export const searchPattern = (text: string): string =>
  isVowelSign(text) ? escapePattern(text) : writeLetters(toUsualWidths(text).normalize(), patternOf)

/** Cache of the current search, because thousands of texts are checked for the same one. */
let asked = { part: '', pattern: /(?:)/u }

/**
 * Whether a text contains another, without regard to accents: "évènement" also finds "événement", and "económico" finds
 * "econômico". In Vietnamese, typed accents must match.
 */
export function includesText(text: string, part: string): boolean {
  if (!foldText(text).includes(foldText(part))) return false
  if (!ACCENT.test(part.normalize('NFD')) || !isVietnamese(text)) return true
  if (asked.part !== part) asked = { part, pattern: new RegExp(searchPattern(part), 'iu') }
  return asked.pattern.test(text)
}

/** Whether a text contains letters that only Vietnamese has. */
export const isVietnamese = (text: string): boolean => /[ơưẠ-ỹ]/i.test(text.normalize())

const PAIR_OR_LETTER = new RegExp(`(${TONED_PAIR.source})|oe|œ|ae|æ|ss|ß|[^]`, 'giu')

/** Converts a text into a pattern, letter by letter. Pairs of letters that have a second spelling match both. */
export const writeLetters = (text: string, write: (letter: string) => string): string =>
  text.replaceAll(PAIR_OR_LETTER, (sign, toned?: string) => {
    const writeAll = (letters: string) => Array.from(letters, write).join('')
    if (toned) return `(?:${writeAll(toned)}|${writeAll(moveTone(toned))})`
    const apart = foldLetters(sign)
    return JOINED[apart] ? `(?:${writeAll(apart)}|${JOINED[apart]})` : write(sign)
  })

/** Accented forms of a plain letter, for searches that ignore accents. */
export const accentedForms = (plain: string): string => (accented ??= listAccented()).get(plain) ?? ''

export function patternOf(letter: string): string {
  if (isVowelSign(letter)) return ''
  const plain = foldLetters(letter)
  const apart = writeApart(letter)
  const accented = apart.length ? '' : accentedForms(plain)
  const marks = /[\u05D0-\u06D3]/.test(plain) ? VOWELS : accented && ACCENTS
  if (plain.length !== 1) return `(?:${escapePattern(letter)}|${escapePattern(plain)})${marks}`
  // Words written in katakana are typed in hiragana. The reverse does not hold: "バス" is no part of "飛ばす".
  const katakana = toKatakana(letter)
  const forms = new Set([
    letter,
    plain,
    ...Array.from(accented),
    katakana,
    toOtherWidths(plain),
    toOtherWidths(katakana),
    ...apart,
    ...(plain === ' ' ? FIXED_BLANKS : []),
  ])
  const [single, longer] = [[...forms].filter(isSingle), [...forms].filter((form) => !isSingle(form))]
  const ofOne =
    single.length > 1
      ? `[${single.join('').replaceAll(/[\\[\]^-]/g, String.raw`\$&`)}]`
      : escapePattern(letter)
  return longer.length ? `(?:${[...longer, ofOne].join('|')})` : ofOne + marks
}

/**
 * Spellings of an accented letter with separate accents, as some keyboards and systems store it: "ộ" as "ô" or "o"
 * followed by the rest. None for a plain letter.
 */
function writeApart(letter: string): string[] {
  const [plain = '', ...accents] = letter.normalize('NFD')
  if (!accents.some((accent) => ACCENT.test(accent))) return []
  return [accents, accents.toReversed()].flatMap(([first = '', ...others]) => [
    plain + first + others.join(''),
    (plain + first).normalize() + others.join(''),
  ])
}

const isSingle = (form: string): boolean => form.length === 1
