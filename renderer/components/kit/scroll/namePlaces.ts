const names = new Map<string, string[]>()

/**
 * React keys for the rows of a list that is filtered while typing. They number the rows of each type, so that React
 * reuses a row of the same type, which is quicker than mounting a new one. Changed keys also make a virtual list ask
 * for the row sizes again, which may have changed even if the number of rows has not.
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
