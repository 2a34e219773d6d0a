/** The text of LibreOffice has a line for each cell of a table; which of them make a row stands in the HTML beside it. */
export function joinCells(text: string, html: string): string {
  if (text.includes('\t') || !/content="(?:Libre|Open)Office/.test(html)) return text
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  let joined = ''
  let rest = text
  for (const table of body.querySelectorAll('table')) {
    const rows = Array.from(table.rows, ({ cells }) =>
      Array.from(cells, ({ textContent }) => wordsOf(textContent).join(' ')),
    )
    const place = findWords(
      rest,
      rows.flatMap((cells) => cells.flatMap(wordsOf)),
    )
    if (!place) continue
    joined += rest.slice(0, place.start) + rows.map((cells) => cells.join('\t')).join('\n')
    rest = rest.slice(place.end)
  }
  return joined + rest
}

const wordsOf = (text: string): string[] => text.match(/\S+/g) ?? []

/** However many blanks and lines are between them. */
function findWords(text: string, words: readonly string[]): { start: number; end: number } | undefined {
  const found = [...text.matchAll(/\S+/g)]
  const at = found.findIndex((_, first) => words.every((word, next) => found[first + next]?.[0] === word))
  const last = found[at + words.length - 1]
  if (at < 0 || !last) return undefined
  return { start: found[at]!.index, end: last.index + last[0].length }
}
