/**
 * Which rows of a long list are in the page. They are named by their keys, because rows come and go above them.
 */
export interface DrawnRows {
  /** Neighbours, in order: those near the view. */
  near: readonly string[]
  /** Rows that are added at the end are drawn, too. */
  isOpenEnded: boolean
  /** Single rows further away that must not go, such as the one with the focus. */
  kept: readonly string[]
  /** Long texts in them are there to their last line, too. */
  areWhole?: boolean
}

/** Rows of any height; those that were never drawn have a guessed one. */
export interface Rows {
  keys: readonly string[]
  heightOf: (index: number) => number
}

export type Segment =
  | { key: string; index: number }
  /** Room for the rows that aren't drawn. */
  | { key: string; space: number }

const ROWS_AT_FIRST = 8

/** The places of the first and the last row near the view. A list that holds none of them is drawn from its end. */
function findNearRows(keys: readonly string[], { near, isOpenEnded }: DrawnRows): [from: number, to: number] {
  const end = keys.length - 1
  const known = near.find((key) => keys.includes(key))
  if (known === undefined) return [Math.max(0, end - ROWS_AT_FIRST), end]
  const last = near.findLast((key) => keys.includes(key))!
  return [keys.indexOf(known), isOpenEnded ? end : keys.lastIndexOf(last)]
}

/** The drawn rows in order, and how much room the others take between them. */
export function layOutRows({ keys, heightOf }: Rows, drawn: DrawnRows): Segment[] {
  const [from, to] = findNearRows(keys, drawn)
  const kept = new Set(drawn.kept)
  const segments: Segment[] = []
  let space = 0
  keys.forEach((key, index) => {
    if ((index < from || index > to) && !kept.has(key)) {
      space += heightOf(index)
      return
    }
    // The first one always stands there, so that the page keeps its element.
    if (segments.length === 0) segments.push({ key: 'space:start', space })
    else if (space) segments.push({ key: `space:${key}`, space })
    space = 0
    segments.push({ key, index })
  })
  segments.push({ key: 'space:end', space })
  return segments
}

/**
 * The rows that lie between `top` and `bottom`, found by walking from one row whose place is certain. Its `top` is where
 * that row begins, in the same coordinates.
 */
export function findRowsBetween(
  { keys, heightOf }: Rows,
  certain: { index: number; top: number },
  top: number,
  bottom: number,
): [from: number, to: number] {
  let { index: from, top: place } = certain
  while (from > 0 && place > top) place -= heightOf(--from)
  while (from < keys.length - 1 && place + heightOf(from) < top) place += heightOf(from++)
  let to = from
  let end = place + heightOf(to)
  while (to < keys.length - 1 && end < bottom) end += heightOf(++to)
  return [from, to]
}
