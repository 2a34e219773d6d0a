/** Rows as lines, their cells apart by tabs: short for a model, and readable for people. */
export function rowsToText(rows: Iterable<readonly string[]>): string {
  const lines: string[] = []
  for (const row of rows) {
    const line = row
      .map((cell) => cell.replace(/\s+/g, ' ').trim())
      .join('\t')
      .trimEnd()
    if (line) lines.push(line)
  }
  return lines.join('\n')
}
