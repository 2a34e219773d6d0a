/**
 * Pieces that a platform takes, cut where a reader would pause. Each is read by itself: a block of code or a table that is cut
 * goes on as one, and links find their addresses.
 */
export function splitMessage(text: string, maxLength: number): string[] {
  const pieces = cut(text, maxLength)
  const words = text.replaceAll(ADDRESS, '')
  // Others are a list to be read.
  const addresses = (text.match(ADDRESS) ?? []).filter((line) => lacks(words, line))
  if (pieces.length === 1 || addresses.length === 0) return pieces
  // The addresses need room, too. Where they would take most of it, the links go without.
  for (let length = maxLength; length > maxLength / 4; length *= 0.8) {
    const whole = cut(text, Math.floor(length))
      .filter((piece) => piece.replaceAll(ADDRESS, (line) => (addresses.includes(line) ? '' : line)).trim())
      .map((piece) => [piece, ...addresses.filter((line) => lacks(piece, line))].join('\n\n'))
    if (whole.every((piece) => piece.length <= maxLength)) return whole
  }
  return pieces
}

/** Of "[Report][1]", at the end of the text. */
const ADDRESS = /^\[[^\]^][^\]]*\]: *https?:\S{1,500}(?: .*)?$/gm

const lacks = (piece: string, address: string): boolean =>
  piece.includes(address.slice(0, address.indexOf(']') + 1)) && !piece.includes(address)

function cut(text: string, maxLength: number): string[] {
  const pieces: string[] = []
  let rest = text
  while (rest.length > maxLength) {
    const piece = rest.slice(0, findCut(rest, maxLength))
    const opening = openFenceOf(piece)
    const [indent = ''] = opening?.split(FENCE, 1) ?? []
    const room = opening ? maxLength - indent.length - FENCE.length - 1 : maxLength
    // The end of the block needs room, too. Where there is none for both, the block is cut as any text.
    if (!opening || room <= 2 * opening.length) {
      pieces.push(piece)
      const next = rest.slice(piece.length)
      const head = /^\n[^\n]*\|/.test(next) ? (TABLE.exec(piece)?.[1] ?? '') : ''
      rest = (head.length < maxLength / 4 ? head : '') + next.trimStart()
      continue
    }
    const start = piece.lastIndexOf(opening)
    // An empty line right below its opening is no place to cut: the next piece would begin the same.
    const end = findCut(rest, room, start === 0 ? opening.length + 1 : 0)
    // A block that would only begin here begins in the next piece.
    if (end <= start + opening.length + 1 && start > 0) {
      pieces.push(rest.slice(0, start).trimEnd())
      rest = outdentBlock(rest.slice(start))
      continue
    }
    pieces.push(`${rest.slice(0, end)}\n${indent}${FENCE}`)
    rest = outdentBlock(`${opening}\n${rest.slice(end).replace(/^\n/, '')}`)
  }
  return rest || pieces.length === 0 ? [...pieces, rest] : pieces
}

/** The same for a platform that measures what is formatted, which can be longer. The pieces are not formatted yet. */
export function splitToFit(text: string, maxLength: number, format: (text: string) => string): string[] {
  let pieces = [text]
  for (let length = maxLength; pieces.some((piece) => format(piece).length > maxLength);) {
    pieces = splitMessage(text, length)
    length = Math.floor(length * 0.8)
  }
  return pieces
}

const FENCE = '```'
/** The head of a table that has rows up to the end of the text. */
const TABLE = /(?:^|\n)([^\n]*\|[^\n]*\n[ \t]*\|?[ \t]*:?-[-:| \t]*\n)[^\n]+(?:\n[^\n]+)*$/

/** The block of code at the beginning, which has stood in a list. */
function outdentBlock(text: string): string {
  const [, indent = ''] = /^([ \t]+)```/.exec(text) ?? []
  if (!indent) return text
  const end = text.indexOf(`\n${indent}${FENCE}`, indent.length)
  const block = end < 0 ? text : text.slice(0, end + 1 + indent.length)
  return block.replaceAll(new RegExp(`^${indent}`, 'gm'), '') + text.slice(block.length)
}

function findCut(text: string, maxLength: number, after = 0): number {
  const places = ['\n\n', '\n', ' '].map((gap) => text.lastIndexOf(gap, maxLength))
  return places.find((place) => place > after) ?? clampSurrogateBoundary(text, maxLength)
}

/** The line that has begun a block of code which doesn't end in this text. */
function openFenceOf(text: string): string | undefined {
  const fences = text.match(/^[ \t]*```.*$/gm) ?? []
  return fences.length % 2 === 1 ? fences.at(-1) : undefined
}

/** A place at which no character is cut in half. */
function clampSurrogateBoundary(text: string, limit: number): number {
  if (limit >= text.length) return text.length
  const isInside = /^[\uD800-\uDBFF][\uDC00-\uDFFF]/.test(text.slice(Math.max(0, limit - 1), limit + 1))
  return isInside && limit > 1 ? limit - 1 : limit
}

/** The beginning of a text that is still growing. */
export const cutToLength = (text: string, maxLength: number): string =>
  text.length <= maxLength ? text : `${text.slice(0, clampSurrogateBoundary(text, maxLength - 3))}...`
