import { escapePattern } from './escapePattern.ts'
import { foldLetters, foldText, VOWEL_SIGNS } from './foldText.ts'
import { toKatakana, toOtherWidths, toUsualWidths } from './widths.ts'

/** Latin, Greek and Cyrillic letters with accents, Arabic ones with a hamza, apostrophes, and small figures. */
const ACCENTED = [
  [0xc0, 0x24f],
  [0x370, 0x45f],
  [0x622, 0x626],
  [0x1e00, 0x1fff],
  [0x2bc, 0x2bc],
  [0x2018, 0x2019],
  // Raised and lowered ones, as in CO₂ and m³.
  [0xb2, 0xb3],
  [0xb9, 0xb9],
  [0x2070, 0x209c],
] as const

let accented: ReadonlyMap<string, string> | undefined

/** By the plain letter. */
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

/** Two letters that printed texts write as one, which keyboards lack, such as those of the Swiss. */
export const JOINED: Record<string, string> = { oe: 'œ', ae: 'æ', ss: 'ß' }

/** Vietnamese write "hóa" and "hoá", "khỏe" and "khoẻ", "thủy" and "thuỷ". */
export const TONED_PAIR = /[òóỏõọ][ae]|o[àáảãạèéẻẽẹ]|[ùúủũụ]y|u[ỳýỷỹỵ]/giu
export function moveTone(pair: string): string {
  const [first, second, third] = pair.normalize('NFD')
  return `${first}${third}${second}`.normalize()
}

/** Some keyboards and systems write a letter and its accents as signs of their own. */
const ACCENTS = '[\u0300-\u036F]*'
const VOWELS = `[${VOWEL_SIGNS}]*`
const ACCENT = /[\u0300-\u036F]/
/** Hold numbers and French signs together, and nobody types them. */
const FIXED_BLANKS = ['\u00A0', '\u2009', '\u202F']
const isVowelSign = (sign: string): boolean => new RegExp(`^${VOWELS}$`).test(sign)

/**
 * A pattern for the places where a text stands, whatever widths its letters have there, and whatever accents those that were typed
 * without one. To Vietnamese, "thuốc" and "thuộc" are as different as any two words.
 */
export const searchPattern = (text: string): string =>
  isVowelSign(text) ? escapePattern(text) : writeLetters(toUsualWidths(text).normalize(), patternOf)

/** Of the search that goes on: thousands of texts are asked for the same. */
let asked = { part: '', pattern: /(?:)/u }

/** Whether a text has another one in it. Who looks for "évènement" or "económico" also means "événement" and "econômico". */
export function includesText(text: string, part: string): boolean {
  if (!foldText(text).includes(foldText(part))) return false
  if (!ACCENT.test(part.normalize('NFD')) || !isVietnamese(text)) return true
  if (asked.part !== part) asked = { part, pattern: new RegExp(searchPattern(part), 'iu') }
  return asked.pattern.test(text)
}

/** By letters of no other language. */
export const isVietnamese = (text: string): boolean => /[ơưẠ-ỹ]/i.test(text.normalize())

const PAIR_OR_LETTER = new RegExp(`(${TONED_PAIR.source})|oe|œ|ae|æ|ss|ß|[^]`, 'giu')

/** The letters of a text as a pattern, with the other way in which two of them may be written. */
export const writeLetters = (text: string, write: (letter: string) => string): string =>
  text.replaceAll(PAIR_OR_LETTER, (sign, toned?: string) => {
    const writeAll = (letters: string) => Array.from(letters, write).join('')
    if (toned) return `(?:${writeAll(toned)}|${writeAll(moveTone(toned))})`
    const apart = foldLetters(sign)
    return JOINED[apart] ? `(?:${writeAll(apart)}|${JOINED[apart]})` : write(sign)
  })

/** The letters that stand for a plain one when accents don't matter. */
export const accentedForms = (plain: string): string => (accented ??= listAccented()).get(plain) ?? ''

export function patternOf(letter: string): string {
  if (isVowelSign(letter)) return ''
  const plain = foldLetters(letter)
  const apart = writeApart(letter)
  const accented = apart.length ? '' : accentedForms(plain)
  const marks = /[\u05D0-\u06D3]/.test(plain) ? VOWELS : accented && ACCENTS
  if (plain.length !== 1) return `(?:${escapePattern(letter)}|${escapePattern(plain)})${marks}`
  // Words that are written in katakana are typed in hiragana. Not the other way round: "バス" is no part of "飛ばす".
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

/** An accented letter as some keyboards and systems write it: "ộ" as "ô" or "o" with the rest behind it. None for a plain one. */
function writeApart(letter: string): string[] {
  const [plain = '', ...accents] = letter.normalize('NFD')
  if (!accents.some((accent) => ACCENT.test(accent))) return []
  return [accents, accents.toReversed()].flatMap(([first = '', ...others]) => [
    plain + first + others.join(''),
    (plain + first).normalize() + others.join(''),
  ])
}

const isSingle = (form: string): boolean => form.length === 1
