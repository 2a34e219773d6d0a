interface Dated {
  createdAt?: string
  updatedAt?: string
}

/** The first of them when several are equally new. */
export function findLatestUpdated<Item extends Dated>(items: readonly Item[]): Item | undefined {
  const timeOf = ({ updatedAt }: Dated) => Date.parse(updatedAt ?? '') || -Infinity
  return items.reduce<Item | undefined>(
    (latest, item) => (latest && timeOf(item) <= timeOf(latest) ? latest : item),
    undefined,
  )
}
