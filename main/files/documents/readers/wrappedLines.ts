import { LETTERS_FROM_RIGHT } from '../../../../shared/utils/beginsAtRight.ts'
import type { PrintedPiece } from './printedLines.ts'

/** Stands where a line has ended for want of room, until its words are joined. */
export const WRAP = '\v'

const WITHOUT_BLANKS =
  '[\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\u3000-\\u303F\\uFF00-\\uFF60]'
/** Thai and its like have words, but write no blanks between them. */
const UNSPACED = `(?:${WITHOUT_BLANKS}|[\\p{Script=Thai}\\p{Script=Lao}\\p{Script=Khmer}\\p{Script=Myanmar}])`
const WRAPS_WITHOUT_BLANK = new RegExp(`(?<=${UNSPACED})${WRAP}(?=${UNSPACED})`, 'gu')

/** Paragraphs as they were written: on a screen, in a note or a translation lines end elsewhere. */
export const unwrap = (text: string): string =>
  text.replace(WRAPS_WITHOUT_BLANK, '').replace(new RegExp(` ?${WRAP} ?`, 'g'), ' ')

interface Line {
  text: string
  left: number
  right: number
  bottom: number
  /** Height of its letters. */
  size: number
}

/**
 * For each line whether the next one goes on with its sentence: the first word there would not have had room here. What is no
 * running text keeps its lines: tables, lists, addresses and code.
 */
export function findWrappedLines(
  printed: readonly PrintedPiece[][],
  texts: readonly string[],
  pageWidth: number,
): boolean[] {
  const lines = printed.map((pieces, at) => measure(pieces, texts[at]!, pageWidth))
  return lines.map((line, at) => {
    const next = lines[at + 1]
    if (!line || !next || !goesOnBelow(line, next)) return false
    // Drawings have thousands of lines on a page.
    const nearby = lines.slice(Math.max(0, at - 100), at + 100)
    const margin = findMargin(line, nearby, pageWidth)
    return margin !== undefined && line.right + line.size / 2 + widthOfFirstWord(next) > margin
  })
}

function measure(pieces: readonly PrintedPiece[], text: string, pageWidth: number): Line | undefined {
  const words = pieces.filter(({ str }) => str.trim())
  if (words.length === 0 || words.some(({ transform }) => transform[1])) return undefined
  const size = Math.max(...words.map(({ transform: [, , c = 0, d = 0] }) => Math.hypot(c, d)))
  const isFromRight = text.replace(FROM_RIGHT, '').length < text.replace(/[A-Za-z]/g, '').length
  // Between the cells of a table is more room than between words.
  const hasCells = isFromRight
    ? text.includes('\t')
    : pieces.some(({ str, width }) => !str.trim() && width > 1.5 * size)
  // Dots lead to the number of a page, and forms have lines to write on.
  if (hasCells || /(?:[._] ?){4}/.test(text)) return undefined
  const bottom = words[0]!.transform[5] ?? 0
  const left = Math.min(...words.map(leftOf))
  const right = Math.max(...words.map((word) => leftOf(word) + word.width))
  // Arabic and Hebrew begin at the other edge of the page.
  return isFromRight
    ? {
        text: text.trim().replace(/^(•|\d{1,3}[.)])(?=[^\s\d])/, '$1 '),
        left: pageWidth - right,
        right: pageWidth - left,
        bottom,
        size,
      }
    : { text: text.trim(), left, right, bottom, size }
}

const FROM_RIGHT = new RegExp(`[${LETTERS_FROM_RIGHT}]`, 'g')
const leftOf = ({ transform }: PrintedPiece): number => transform[4] ?? 0

export const LIST_SIGN = /^(?:[-–—•*·▪◦●○■□✓➢❖]|\(?(?:\d{1,3}|[a-z])[.)])\s/u

function goesOnBelow(line: Line, next: Line): boolean {
  const { size } = line
  const down = line.bottom - next.bottom
  const indent = next.left - line.left
  return (
    line.right - line.left > 15 * size &&
    Math.abs(next.size - size) < size / 10 &&
    down > 0 &&
    down < 1.9 * size &&
    // The first line of a paragraph may begin further in, and the text of a list does.
    indent > -4 * size &&
    indent < (LIST_SIGN.test(line.text) ? 4 : 0.5) * size &&
    !LIST_SIGN.test(next.text)
  )
}

/** Where the lines of a column end: as far from the edge as they begin, or most of them at one place. Verses and code end anywhere. */
function findMargin(
  { left, size }: Line,
  lines: readonly (Line | undefined)[],
  pageWidth: number,
): number | undefined {
  const column = lines.filter((line) => line !== undefined && Math.abs(line.left - left) < 4 * size) as Line[]
  const margin = Math.max(...column.map(({ right }) => right))
  const isOfPage = margin + Math.min(...column.map(({ left }) => left)) > pageWidth - 4 * size
  const full = column.filter(({ right }) => right > margin - 3 * size)
  return isOfPage || full.length > column.length / 2 ? margin : undefined
}

const FIRST_WORD = new RegExp(`^(?:${WITHOUT_BLANKS}|\\S+)`, 'u')

function widthOfFirstWord({ text, left, right }: Line): number {
  const [word = ''] = FIRST_WORD.exec(text) ?? []
  // A whole line of a language without blanks says nothing.
  return word.length > 40 ? 0 : ((right - left) * word.length) / text.length
}
