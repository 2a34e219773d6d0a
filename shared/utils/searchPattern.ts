import { escapePattern } from './escapePattern.ts'
import { foldText } from './foldText.ts'

/** Latin, Greek and Cyrillic letters with accents. */
const ACCENTED = [
  [0xc0, 0x24f],
  [0x370, 0x45f],
  [0x1e00, 0x1fff],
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

/** Some keyboards and systems write a letter and its accents as signs of their own. */
const ACCENTS = '[\u0300-\u036F]*'

/** A pattern for the places where a text stands, whatever accents and widths its letters have there. */
export const searchPattern = (text: string): string => Array.from(text.normalize(), patternOf).join('')

function patternOf(letter: string): string {
  accented ??= listAccented()
  const plain = foldText(letter)
  const forms = accented.get(plain) ?? ''
  if (plain.length !== 1 || (plain === letter && !forms)) return escapePattern(letter)
  return `[${escapePattern(letter + plain)}${forms}]${forms && ACCENTS}`
}
