/** Pieces that a platform takes, cut where a reader would pause. */
export function splitMessage(text: string, maxLength: number): string[] {
  const pieces: string[] = []
  let rest = text
  while (rest.length > maxLength) {
    const places = ['\n\n', '\n', ' '].map((gap) => rest.lastIndexOf(gap, maxLength))
    const cut = places.find((place) => place > 0) ?? clampSurrogateBoundary(rest, maxLength)
    pieces.push(rest.slice(0, cut))
    rest = rest.slice(cut).trimStart()
  }
  return rest || pieces.length === 0 ? [...pieces, rest] : pieces
}

/** A place at which no character is cut in half. */
export function clampSurrogateBoundary(text: string, limit: number): number {
  if (limit >= text.length) return text.length
  const isInside = /^[\uD800-\uDBFF][\uDC00-\uDFFF]/.test(text.slice(Math.max(0, limit - 1), limit + 1))
  return isInside && limit > 1 ? limit - 1 : limit
}

/** The beginning of a text that is still growing. */
export const cutToLength = (text: string, maxLength: number): string =>
  text.length <= maxLength ? text : `${text.slice(0, clampSurrogateBoundary(text, maxLength - 3))}...`
