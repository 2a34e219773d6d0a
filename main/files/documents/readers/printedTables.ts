import { LIST_SIGN } from './wrappedLines.ts'
import type { PrintedPiece } from './printedLines.ts'

/** Of the height of its letters. Between words there is less. */
const WIDE_GAP = 1
/** Cells may stand almost as close as words do. */
const BLANK = 0.35

/** Right above a table may stand a line with a name and a date, or the answers to choose from. */
const MAX_ABOVE = 3

interface Place {
  from: number
  to: number
}

/**
 * The texts of lines that stand below each other as the rows of a table, their cells apart by tabs, also where one is empty: else
 * nobody could tell what was paid from what was received.
 */
export function writeTables(
  lines: readonly PrintedPiece[][],
  texts: readonly string[],
  read: (cell: readonly PrintedPiece[]) => string,
): string[] {
  const written = [...texts]
  const gaps = lines.map(findWideGaps)
  for (let start = 0; start < lines.length; start += 1) {
    let end = start
    while (gaps[end]?.length) end += 1
    for (let top = start; top < Math.min(start + MAX_ABOVE, end - 1); top += 1) {
      const rows = lines.slice(top, end)
      const lanes = findLanes(rows.flatMap(findPhrases), gaps.slice(top, end).flat())
      if (lanes.length === 0) continue
      const split = rows.map((row) => splitRow(row, lanes).map((cell) => read(cell).trim()))
      const cells = joinColumns(runsFromRight(rows.flat()) ? split.map((row) => row.toReversed()) : split)
      cells.forEach((row, at) => (written[top + at] = row.join('\t').trimEnd()))
      break
    }
    start = Math.max(start, end)
  }
  return written
}

const placeOf = ({ transform, width }: PrintedPiece): Place => {
  const from = transform[4] ?? 0
  return { from, to: from + width }
}

const isWord = ({ str }: PrintedPiece) => str.trim() !== ''
const isFromRight = ({ dir }: PrintedPiece) => dir === 'rtl'

/** The first column of an Arabic or Hebrew table is the one at the right. */
const runsFromRight = (pieces: readonly PrintedPiece[]): boolean =>
  2 * pieces.filter(isFromRight).length > pieces.filter(({ str }) => /\p{L}/u.test(str)).length

const sizeOf = (words: readonly PrintedPiece[]): number =>
  Math.max(...words.map(({ transform: [, , c = 0, d = 0] }) => Math.hypot(c, d)))

/** "1 045,45 €" may be printed in two pieces, and Arabic and Hebrew letter by letter: no column ends between those. */
function findPhrases(line: readonly PrintedPiece[]): Place[] {
  const words = line.filter(isWord)
  const gap = BLANK * sizeOf(words)
  const phrases: Place[] = []
  for (const place of words.map(placeOf).toSorted((a, b) => a.from - b.from)) {
    const last = phrases.at(-1)
    if (last && place.from - last.to < gap) last.to = Math.max(last.to, place.to)
    else phrases.push(place)
  }
  return phrases
}

const isSign = ({ str }: PrintedPiece) => LIST_SIGN.test(`${str.trim()} `)

function findWideGaps(line: readonly PrintedPiece[]): Place[] {
  const words = line.filter(isWord)
  if (words.some(({ transform }) => transform[1])) return []
  if (words.some(isFromRight)) words.sort((a, b) => placeOf(a).from - placeOf(b).from)
  const size = sizeOf(words)
  return words.slice(1).flatMap((word, at) => {
    const from = placeOf(words[at]!).to
    const to = placeOf(word).from
    const isBehindSign =
      (at === 0 && isSign(words[0]!)) || (isFromRight(words[at]!) && isSign(word) && at === words.length - 2)
    return to - from > WIDE_GAP * size && !isBehindSign ? { from, to } : []
  })
}

/** Between the columns there is room from the first row to the last, and in one of them much of it. None where some run into others. */
function findLanes(phrases: readonly Place[], gaps: readonly Place[]): number[] {
  const lanes: number[] = []
  const isIn = (lane: number) => (gap: Place) => gap.from < lane && lane < gap.to
  let end = Infinity
  for (const { from, to } of phrases.toSorted((a, b) => a.from - b.from)) {
    const middle = (end + from) / 2
    if (from > end && gaps.some(isIn(middle))) lanes.push(middle)
    end = end === Infinity ? to : Math.max(end, to)
  }
  return gaps.every((gap) => lanes.some((lane) => isIn(lane)(gap))) ? lanes : []
}

function splitRow(row: readonly PrintedPiece[], lanes: readonly number[]): PrintedPiece[][] {
  const cells = Array.from({ length: lanes.length + 1 }, (): PrintedPiece[] => [])
  for (const piece of row) {
    const { from } = placeOf(piece)
    const column = lanes.findIndex((lane) => from < lane)
    cells[column < 0 ? lanes.length : column]!.push(piece)
  }
  return cells
}

/**
 * A name often stands at the left above figures at the right. They are one column: no row has words in both. Figures in both are
 * apart, such as what was paid and what was received.
 */
function joinColumns(rows: readonly string[][]): readonly string[][] {
  let joined = rows
  for (let column = 0; column < (joined[0]?.length ?? 0) - 1;) {
    const isApart = joined.some((row) => row[column] && row[column + 1])
    const hasFigures = (at: number) => joined.some((row) => /\d/.test(row[at]!))
    if (isApart || (hasFigures(column) && hasFigures(column + 1))) column += 1
    else joined = joined.map((row) => row.toSpliced(column, 2, row[column]! + row[column + 1]!))
  }
  return joined
}
