const names = new Map<string, string[]>()

/**
 * Keys for the rows of a list that changes while somebody types: a row takes the place of one of its kind, which is quicker
 * than a new one. Other names also have the list ask for the sizes again, which may have changed while the number of rows
 * has not.
 */
export function namePlaces(rows: readonly { type: string }[]): string[] {
  const counts = new Map<string, number>()
  return rows.map(({ type }) => {
    const count = counts.get(type) ?? 0
    counts.set(type, count + 1)
    const known = names.get(type) ?? []
    if (count === 0) names.set(type, known)
    return (known[count] ??= `${type}:${count}`)
  })
}
