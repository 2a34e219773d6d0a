import { escapePattern } from './escapePattern.ts'
import { foldText, VOWEL_SIGNS } from './foldText.ts'

/** Latin, Greek and Cyrillic letters with accents, Arabic ones with a hamza, and apostrophes. */
const ACCENTED = [
  [0xc0, 0x24f],
  [0x370, 0x45f],
  [0x622, 0x626],
  [0x1e00, 0x1fff],
  [0x2bc, 0x2bc],
  [0x2018, 0x2019],
] as const

let accented: ReadonlyMap<string, string> | undefined

/** By the plain letter. */
function listAccented(): ReadonlyMap<string, string> {
  const found = new Map<string, string>()
  for (const [first, last] of ACCENTED) {
    for (let code = first; code <= last; code += 1) {
      const letter = String.fromCharCode(code)
      const plain = foldText(letter)
      if (plain.length === 1 && plain !== letter) found.set(plain, (found.get(plain) ?? '') + letter)
    }
  }
  return found
}

/** Two letters that printed texts write as one, which keyboards lack. */
const JOINED: Record<string, string> = { oe: 'œ', ae: 'æ' }

/** Some keyboards and systems write a letter and its accents as signs of their own. */
const ACCENTS = '[\u0300-\u036F]*'
const VOWELS = `[${VOWEL_SIGNS}]*`
const isVowelSign = (sign: string): boolean => new RegExp(`^${VOWELS}$`).test(sign)

/** A pattern for the places where a text stands, whatever accents and widths its letters have there. */
export const searchPattern = (text: string): string =>
  isVowelSign(text) ? escapePattern(text) : patternOfWords(text)

const patternOfWords = (text: string): string =>
  text.normalize().replaceAll(/oe|œ|ae|æ|[^]/giu, (sign) => {
    const joined = JOINED[foldText(sign)]
    return joined ? `(?:${Array.from(foldText(sign), patternOf).join('')}|${joined})` : patternOf(sign)
  })

/** The letters that stand for a plain one when accents don't matter. */
export const accentedForms = (plain: string): string => (accented ??= listAccented()).get(plain) ?? ''

export function patternOf(letter: string): string {
  if (isVowelSign(letter)) return ''
  const plain = foldText(letter)
  const forms = accentedForms(plain)
  const marks = /[\u05D0-\u06D3]/.test(plain) ? VOWELS : forms && ACCENTS
  if (plain.length !== 1 || (plain === letter && !forms)) return escapePattern(letter) + marks
  return `[${escapePattern(letter + plain)}${forms}]${marks}`
}
