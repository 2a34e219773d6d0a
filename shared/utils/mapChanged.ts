/** Whatever stays as it is keeps its identity, up to the list itself. */
export function mapChanged<Item>(items: Item[], change: (item: Item, index: number) => Item): Item[] {
  const changed = items.map(change)
  return changed.some((item, index) => item !== items[index]) ? changed : items
}
