interface Reordering<T> {
  items: T[]
  /** The filtered view in which the item was moved. */
  visibleItems?: readonly T[]
  fromIndex: number
  toIndex: number
  getId: (item: T) => string | number
}

/**
 * The whole list after an item was moved within a view of it: it lands behind the target when it moves
 * down and before it when it moves up. Gives back `items` itself when nothing changes.
 */
export function reorderVisibleSubset<T>({
  items,
  visibleItems = items,
  fromIndex,
  toIndex,
  getId,
}: Reordering<T>): T[] {
  const source = visibleItems[fromIndex]
  const target = visibleItems[toIndex]
  if (fromIndex === toIndex || source === undefined || target === undefined) return items

  const positionOf = (wanted: T) => items.findIndex((item) => getId(item) === getId(wanted))
  const from = positionOf(source)
  const to = positionOf(target)
  if (from === -1 || to === -1 || from === to) return items
  const others = items.toSpliced(from, 1)
  return others.toSpliced(to, 0, items[from]!)
}
