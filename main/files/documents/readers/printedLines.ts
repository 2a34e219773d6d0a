import { toSmallSigns } from '../../../../shared/markdown/smallSigns.ts'
import { beginsAtRight, LETTERS_FROM_RIGHT } from '../../../../shared/utils/beginsAtRight.ts'

import { writeTables } from './printedTables.ts'
import { findWrappedLines, WRAP } from './wrappedLines.ts'

/** A piece of a printed line, as the reader of the file gives it: its letters in the order in which they are written. */
export interface PrintedPiece {
  str: string
  dir: string
  width: number
  /** The last two tell the place, the two before them the height of the letters. */
  transform: number[]
  hasEOL: boolean
}

/** The text of a page. A line that only ended because the paper did ends with `WRAP`. */
export function joinLines(pieces: readonly PrintedPiece[], pageWidth: number): string {
  const lines: PrintedPiece[][] = [[]]
  for (const piece of writeSmallSigns(pieces)) {
    lines.at(-1)!.push(piece)
    if (piece.hasEOL) lines.push([])
  }
  const texts = lines.map(readPieces)
  const isWrapped = findWrappedLines(lines, texts, pageWidth)
  const written = writeTables(lines, texts, readPieces)
  const isRow = (at: number) => written[at] !== texts[at]
  return written
    .map((text, at) => {
      const goesOn = isWrapped[at - 1] && !isRow(at - 1) && !isRow(at)
      return (at ? (goesOn ? WRAP : '\n') : '') + text
    })
    .join('')
}

const readPieces = (pieces: readonly PrintedPiece[]): string =>
  pieces.some(({ dir }) => dir === 'rtl') ? readFromPlaces(pieces) : pieces.map(({ str }) => str).join('')

/** 10 to the power of 5 is not 105, and a word with the number of its footnote still a word. */
function writeSmallSigns(pieces: readonly PrintedPiece[]): PrintedPiece[] {
  let base: PrintedPiece | undefined
  let end = 0
  return pieces.map((piece) => {
    if (!piece.str.trim()) return piece
    const place =
      base && Math.abs(leftOf(piece) - end) < sizeOf(base) / 5 ? placeBeside(base, piece) : undefined
    end = leftOf(piece) + piece.width
    if (place) return { ...piece, str: toSmallSigns(place, piece.str.trim()) ?? piece.str }
    // The brackets around a fraction are higher than what is written.
    if (!base || /[\p{L}\p{N}]/u.test(piece.str) || sizeOf(piece) < 1.2 * sizeOf(base)) base = piece
    return piece
  })
}

function placeBeside(base: PrintedPiece, { str, transform }: PrintedPiece): 'sub' | 'sup' | undefined {
  if (!/^\s*(?:[+−-]?\d*[+−-]?|n)\s*$/.test(str)) return undefined
  const size = sizeOf(base)
  const share = sizeOf({ transform }) / size
  const up = ((transform[5] ?? 0) - (base.transform[5] ?? 0)) / size
  // The first letter of a chapter may be as high as several lines.
  if (share < 0.45 || share > 0.87 || Math.abs(up) > 0.8) return undefined
  return up > 0.15 ? 'sup' : up < -0.05 ? 'sub' : undefined
}

interface Part {
  text: string
  /** From where it runs. Cells of a table have nothing to do with each other, whatever they say. */
  kind: 'left' | 'right' | 'sign' | 'gap'
}

/**
 * Programs print Arabic and Hebrew in any order, often letter by letter from the left. What people read follows from the places
 * alone: words from the right, with figures and English words among them from the left.
 */
function readFromPlaces(line: readonly PrintedPiece[]): string {
  const parts: Part[] = []
  let end = Infinity
  for (const piece of line.filter(({ str }) => str).toSorted((a, b) => leftOf(a) - leftOf(b))) {
    const gap = (leftOf(piece) - end) / sizeOf(piece)
    if (gap > 1) parts.push({ text: '\t', kind: 'gap' })
    else if (gap > 0.15 && piece.str.trim()) parts.push({ text: ' ', kind: 'sign' })
    end = leftOf(piece) + piece.width
    parts.push(...split(piece))
  }
  const isFromRight = runsFromRight(parts)
  const runs = joinRuns(isFromRight ? withShapes(parts) : parts, isFromRight ? 'left' : 'right')
  const text = (isFromRight ? runs.toReversed() : runs)
    .join('')
    .replace(/(\s)(\p{M}+)/gu, '$2$1')
    .replace(/ {2,}/g, ' ')
    .replace(/ ?\t ?/g, '\t')
  // Signs of another font than the words have a blank of their own beside them.
  return isFromRight ? text.replace(/(?<=[([]) | (?=[)\].,:;!?،؛؟])/g, '') : text
}

const leftOf = ({ transform }: PrintedPiece): number => transform[4] ?? 0
const sizeOf = ({ transform: [, , c = 0, d = 0] }: Pick<PrintedPiece, 'transform'>): number =>
  Math.hypot(c, d)

const FROM_RIGHT = new RegExp(`[${LETTERS_FROM_RIGHT}]`)

function split({ str, dir }: PrintedPiece): Part[] {
  // A vowel sign by itself stands on a blank.
  if (/^\s*\p{M}+$/u.test(str)) return [{ text: str.trim(), kind: 'right' }]
  // The reader has brought these into their order.
  if (dir === 'rtl' || FROM_RIGHT.test(str)) {
    const text = str.normalize('NFKC')
    return [{ text, kind: kindOf(text) }]
  }
  return (str.match(/[\p{L}\p{N}\p{M}]+|[^]/gu) ?? []).map((text) => ({ text, kind: kindOf(text) }))
}

function kindOf(text: string): Part['kind'] {
  if (/\p{L}/u.test(text)) return beginsAtRight(text) ? 'right' : 'left'
  return /\p{N}/u.test(text) ? 'left' : 'sign'
}

/** The line begins with its first word, and ends with a full stop. */
function runsFromRight(parts: readonly Part[]): boolean {
  const words = parts.filter(({ text }) => /\p{L}/u.test(text))
  if (words[0]?.kind === words.at(-1)?.kind) return words[0]?.kind === 'right'
  const isEnd = (part: Part | undefined) => /^[.!?:;]$/.test(part?.text ?? '')
  if (words[0]?.kind === 'left') return !isEnd(parts.at(-1))
  // "Google" may begin a line of Hebrew.
  return isEnd(parts[0]) || words.filter(({ kind }) => kind === 'right').length > words.length / 2
}

const MIRRORED: Record<string, string> = {
  '(': ')',
  ')': '(',
  '[': ']',
  ']': '[',
  '{': '}',
  '}': '{',
  '«': '»',
  '»': '«',
}

/** Writer tells what brackets mean, others how they look: from the right, "(a)" begins with what looks like ")". */
function withShapes(parts: readonly Part[]): readonly Part[] {
  const brackets = parts.map(({ text }) => text).filter((text) => text in MIRRORED)
  const isMeant = /^(?:[)\]}»][([{«])+$/.test(brackets.join(''))
  return isMeant ? parts.map((part) => ({ ...part, text: MIRRORED[part.text] ?? part.text })) : parts
}

/** In the order of the places; words of this kind, which run against the line, are one with the signs between them. */
function joinRuns(parts: readonly Part[], against: 'left' | 'right'): string[] {
  const runs: string[] = []
  const isTurned = against === 'left'
  for (let at = 0; at < parts.length; at += 1) {
    if (parts[at]!.kind !== against) {
      const { text } = parts[at]!
      runs.push(isTurned ? (MIRRORED[text] ?? text) : text)
      continue
    }
    let last = at
    for (
      let next = at;
      next < parts.length && (parts[next]!.kind === 'sign' || parts[next]!.kind === against);
      next += 1
    ) {
      if (parts[next]!.kind === against) last = next
    }
    const words = parts.slice(at, last + 1).map(({ text }) => text)
    // "Word (2021)" keeps both of its brackets.
    if (words.lastIndexOf('(') > words.lastIndexOf(')') && parts[last + 1]?.text === ')') {
      last += 1
      words.push(')')
    }
    runs.push((isTurned ? words : words.map((text) => MIRRORED[text] ?? text).toReversed()).join(''))
    at = last
  }
  return runs
}
