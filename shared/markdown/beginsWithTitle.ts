/**
 * Whether a text has its title as its first heading already, or right below the name of who has written it, as an answer that
 * was saved has. The name of a file lacks some signs of it.
 */
export function beginsWithTitle(markdown: string, title: string): boolean {
  const [, ...headings] = BEGINNING.exec(markdown) ?? []
  return headings.filter(Boolean).map(lettersOf).filter(Boolean).includes(lettersOf(title))
}

const BLANK_LINES = String.raw`(?:[ \t]*\r?\n)*`
const HEADING = String.raw` {0,3}#{1,6}[ \t]+(.*)`
const BEGINNING = new RegExp(`^${BLANK_LINES}${HEADING}(?:\\r?\\n${BLANK_LINES}${HEADING})?`)

const lettersOf = (text: string): string =>
  text
    .replaceAll(/<[^>]*>|&#?\w+;|[^\p{L}\p{M}\p{N}]/gu, '')
    .normalize()
    .toLowerCase()
