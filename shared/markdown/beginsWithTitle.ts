/** Whether a text has its title as its first heading already. The name of a file lacks some signs of it. */
export function beginsWithTitle(markdown: string, title: string): boolean {
  const [, heading = ''] = /^(?:[ \t]*\r?\n)* {0,3}#{1,6}[ \t]+(.*)/.exec(markdown) ?? []
  return lettersOf(heading) !== '' && lettersOf(heading) === lettersOf(title)
}

const lettersOf = (text: string): string =>
  text
    .replaceAll(/<[^>]*>|&#?\w+;|[^\p{L}\p{M}\p{N}]/gu, '')
    .normalize()
    .toLowerCase()
