import { getResolvedPDFJS, type getDocumentProxy } from 'unpdf'

import { LETTERS_FROM_RIGHT } from '../../../../shared/utils/beginsAtRight.ts'
import { mayBeTurned, turnJoinedLetters } from './joinedLetters.ts'
import type { PrintedPiece } from './printedLines.ts'

type Page = Awaited<ReturnType<Awaited<ReturnType<typeof getDocumentProxy>>['getPage']>>

interface Piece extends PrintedPiece {
  fontName: string
}

interface Letter {
  text: string
  x: number
  y: number
  width: number
  size: number
}

const FROM_RIGHT = new RegExp(`[${LETTERS_FROM_RIGHT}]`)

/** Of the height of the letters: less stands between those of a word, more between the cells of a table. */
const BLANK = 0.15
const WIDE = 0.6

/**
 * Letters that a font lacks are printed by office programs in another one, when the rest of the line stands already. Its own lack
 * most of Vietnamese: "thuốc" came out as "thu c", with an "ố" behind the line.
 */
export async function putLettersInPlace(
  items: readonly Piece[],
  page: Page,
  groups: readonly (string | undefined)[],
): Promise<PrintedPiece[]> {
  const isJoined = items.some(({ str }) => mayBeTurned(str))
  if (!isJoined && !toLines(items).some(goesBack)) return [...items]
  const letters = await readLetters(page, groups)
  const pieces = isJoined
    ? turnJoinedLetters(
        items,
        letters.map(({ text }) => text),
      )
    : items
  return toLines(pieces).flatMap((line) => (goesBack(line) ? (writeFromPlaces(line, letters) ?? line) : line))
}

function toLines(pieces: readonly Piece[]): Piece[][] {
  const lines: Piece[][] = [[]]
  for (const piece of pieces) {
    lines.at(-1)!.push(piece)
    if (piece.hasEOL) lines.push([])
  }
  return lines
}

const leftOf = ({ transform }: PrintedPiece): number => transform[4] ?? 0

const wordsOf = (line: readonly Piece[]) => line.filter(({ str }) => str.trim())

/** To begin anew in another font. */
function goesBack(line: readonly Piece[]): boolean {
  let end = -Infinity
  const inOrder = wordsOf(line)
  // Arabic and Hebrew are printed in any order, so only what stands within other words is out of place.
  if (isFromRight(line)) inOrder.sort((a, b) => leftOf(a) - leftOf(b))
  return inOrder.some((piece, at, words) => {
    const isBack = leftOf(piece) < end - BLANK * heightOf(piece)
    end = Math.max(end, leftOf(piece) + piece.width)
    return isBack && piece.fontName !== words[at - 1]!.fontName
  })
}

const isFromRight = (line: readonly Piece[]): boolean => line.some(({ dir }) => dir === 'rtl')

const SAME = 0.5
const isOnLine = ({ transform }: PrintedPiece, y: number) => Math.abs((transform[5] ?? 0) - y) < SAME

const heightOf = ({ transform: [, , c = 0, d = 0] }: PrintedPiece): number => Math.hypot(c, d)

/** Nothing where the places tell of other letters, or some stand on others, as where a line is printed twice to look bold. */
function writeFromPlaces(line: readonly Piece[], all: readonly Letter[]): PrintedPiece[] | undefined {
  const words = wordsOf(line)
  const from = Math.min(...words.map(leftOf)) - 1
  const to = Math.max(...words.map((piece) => leftOf(piece) + piece.width)) + 1
  const letters = all
    .filter(({ x, width }) => x >= from && x + width <= to)
    // Small signs stand higher or lower.
    .filter(({ y }) => words.some((piece) => isOnLine(piece, y)))
    .toSorted((a, b) => a.x - b.x)
  if (sortLetters(letters.map(({ text }) => text)) !== sortLetters(words.map(({ str }) => str))) return

  const hasEOL = line.at(-1)!.hasEOL
  if (isFromRight(line))
    return letters.map(({ text, x, y, width, size }, at) => ({
      str: text,
      dir: FROM_RIGHT.test(text) ? 'rtl' : 'ltr',
      width,
      transform: [size, 0, 0, size, x, y],
      hasEOL: hasEOL && at === letters.length - 1,
    }))

  const written: PrintedPiece[] = []
  let end = -Infinity
  for (const { text, x, y, width, size } of letters) {
    const gap = (x - end) / size
    if (gap < -BLANK) return
    const piece = { ...words[0]!, str: '', transform: [size, 0, 0, size, x, y], hasEOL: false }
    const known = written.at(-1)
    const isOther = !known || Math.abs(heightOf(known) - size) > SAME || !isOnLine(known, y)
    if (known && gap > BLANK) {
      if (isOther || gap > WIDE) written.push({ ...piece, str: ' ', width: x - end })
      else known.str += ' '
    }
    if (isOther || gap > WIDE) written.push(piece)
    const last = written.at(-1)!
    last.str += text
    end = x + width
    last.width = end - leftOf(last)
  }
  written.at(-1)!.hasEOL = hasEOL
  return written
}

const sortLetters = (texts: string[]): string =>
  Array.from(texts.join('').replace(/\s/g, '')).toSorted().join('')

/** What the page says to its printer about each letter. */
async function readLetters(page: Page, groups: readonly (string | undefined)[]): Promise<Letter[]> {
  const { OPS } = await getResolvedPDFJS()
  const { fnArray, argsArray } = await page.getOperatorList()
  const letters: Letter[] = []
  /** The groups around the next letter, from the outermost. */
  const around: { text?: string; letter?: Letter }[] = []
  let next = 0
  let [scale, startX, startY, x, size] = [1, 0, 0, 0, 0]
  fnArray.forEach((command, at) => {
    const [first, second] = (argsArray[at] ?? []) as [unknown, number]
    if (command === OPS.beginMarkedContent || command === OPS.beginMarkedContentProps)
      around.push({ text: groups[next++] })
    else if (command === OPS.endMarkedContent) around.pop()
    else if (command === OPS.beginText) [scale, startX, startY, x] = [1, 0, 0, 0]
    else if (command === OPS.setFont) size = second
    else if (command === OPS.moveText) {
      startX += scale * (first as number)
      startY += scale * second
      x = startX
    } else if (command === OPS.setTextMatrix) {
      const matrix = first as number[]
      ;[scale, startX, startY] = [matrix[0]!, matrix[4]!, matrix[5]!]
      x = startX
    } else if (command === OPS.showText) {
      const thousandth = (scale * size) / 1000
      for (const glyph of first as (number | { unicode: string; width: number })[]) {
        if (typeof glyph === 'number') x -= glyph * thousandth
        else {
          const width = glyph.width * thousandth
          const last = letters.at(-1)
          const group = around.find(({ text }) => text !== undefined)
          const isMark = /^\p{M}+$/u.test(glyph.unicode)
          if (group?.letter) group.letter.width = Math.max(group.letter.width, x + width - group.letter.x)
          // Accents stand on the letter before them, as in "ẹ̀" of Yoruba.
          else if (isMark && last && !group) last.text += glyph.unicode
          else if (group || glyph.unicode.trim()) {
            const letter = { text: group?.text ?? glyph.unicode, x, y: startY, width, size: scale * size }
            letters.push(letter)
            if (group) group.letter = letter
          }
          x += width
        }
      }
    }
  })
  return letters
}
