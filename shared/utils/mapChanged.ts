/** Maps a list. Returns the same list when no item has changed, for comparisons by identity. */
export function mapChanged<Item>(items: Item[], change: (item: Item, index: number) => Item): Item[] {
  const changed = items.map(change)
  return changed.some((item, index) => item !== items[index]) ? changed : items
}
