/**
 * Whether a text begins with its title as a heading, directly or below the name of its author, as a saved answer does.
 * Punctuation is ignored, since the title may come from a file name, which lacks some.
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
