import type { Anchor, Move } from '@shared/data/api/order'

export const DEFAULT_ID_KEY = 'id'

/** Returns the list with one item moved to another position. */
export function reorderLocally<Item extends object>(
  items: readonly Item[],
  id: string,
  anchor: Anchor,
  idKey = DEFAULT_ID_KEY,
): Item[] {
  const idOf = idReader(idKey)
  const from = items.findIndex((item) => idOf(item) === id)
  if (from < 0) throw new Error(`reorderLocally: target id "${id}" not found in list`)
  const others = items.toSpliced(from, 1)

  const findAnchor = (anchorId: string, side: 'before' | 'after'): number => {
    if (anchorId === id) throw new Error(`reorderLocally: cannot anchor item "${id}" ${side} itself`)
    const at = others.findIndex((item) => idOf(item) === anchorId)
    if (at < 0) throw new Error(`reorderLocally: anchor id "${anchorId}" not found (moving "${id}")`)
    return at
  }
  const to =
    'before' in anchor
      ? findAnchor(anchor.before, 'before')
      : 'after' in anchor
        ? findAnchor(anchor.after, 'after') + 1
        : anchor.position === 'first'
          ? 0
          : others.length
  return others.toSpliced(to, 0, items[from]!)
}

/**
 * The fewest moves of single items that turn one order into another, each to be applied to the order that the
 * earlier ones left. The longest run of items that keep their order among each other stays where it is.
 */
export function computeMinimalMoves<Item extends object>(
  currentList: readonly Item[],
  newList: readonly Item[],
  idKey = DEFAULT_ID_KEY,
): Move[] {
  const refuse = (reason: string) => {
    throw new Error(`computeMinimalMoves: ${reason}`)
  }
  if (currentList.length !== newList.length) {
    refuse(`newList is not a permutation of currentList (length ${newList.length} vs ${currentList.length})`)
  }
  const idOf = idReader(idKey)
  const positions = new Map(currentList.map((item, index) => [idOf(item), index]))
  const ids = newList.map(idOf)
  const oldPositions = ids.map(
    (id) =>
      positions.get(id) ?? refuse(`newList id "${id}" does not exist in currentList (not a permutation)`)!,
  )
  if (new Set(oldPositions).size < ids.length) {
    refuse('newList is not a permutation of currentList (duplicate ids)')
  }
  const kept = longestIncreasingSubsequenceIndices(oldPositions)
  return ids.flatMap((id, index): Move[] => {
    if (kept.has(index)) return []
    return [{ id, anchor: index === 0 ? { position: 'first' } : { after: ids[index - 1]! } }]
  })
}

/** The positions of one longest strictly increasing subsequence. */
function longestIncreasingSubsequenceIndices(values: readonly number[]): Set<number> {
  /** Index of the smallest value that ends a subsequence, by the length of the subsequence minus one. */
  const tails: number[] = []
  const previous = values.map((value, index) => {
    let low = 0
    let high = tails.length
    while (low < high) {
      const middle = (low + high) >> 1
      if (values[tails[middle]!]! < value) low = middle + 1
      else high = middle
    }
    tails[low] = index
    return low > 0 ? tails[low - 1]! : -1
  })
  const found = new Set<number>()
  for (let at = tails.at(-1) ?? -1; at >= 0; at = previous[at]!) found.add(at)
  return found
}

function idReader(idKey: string) {
  return (item: object): string => {
    const id = (item as Record<string, unknown>)[idKey]
    if (typeof id === 'string' && id) return id
    throw new Error(`reorder utils: item is missing a non-empty string at idKey="${idKey}"`)
  }
}
