/** Pieces that a platform takes, cut where a reader would pause. A block of code that is cut goes on as one. */
export function splitMessage(text: string, maxLength: number): string[] {
  const pieces: string[] = []
  let rest = text
  while (rest.length > maxLength) {
    const piece = rest.slice(0, findCut(rest, maxLength))
    const opening = openFenceOf(piece)
    const room = opening ? maxLength - FENCE.length - 1 : maxLength
    // The end of the block needs room, too. Where there is none for both, the block is cut as any text.
    if (!opening || room <= 2 * opening.length) {
      pieces.push(piece)
      rest = rest.slice(piece.length).trimStart()
      continue
    }
    const start = piece.lastIndexOf(opening)
    const cut = findCut(rest, room)
    // A block that would only begin here begins in the next piece.
    if (cut <= start + opening.length + 1 && start > 0) {
      pieces.push(rest.slice(0, start).trimEnd())
      rest = rest.slice(start)
      continue
    }
    pieces.push(`${rest.slice(0, cut)}\n${FENCE}`)
    rest = `${opening}\n${rest.slice(cut).replace(/^\n/, '')}`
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

function findCut(text: string, maxLength: number): number {
  const places = ['\n\n', '\n', ' '].map((gap) => text.lastIndexOf(gap, maxLength))
  return places.find((place) => place > 0) ?? clampSurrogateBoundary(text, maxLength)
}

/** The line that has begun a block of code which doesn't end in this text. */
function openFenceOf(text: string): string | undefined {
  const fences = text.match(/^```.*$/gm) ?? []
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
