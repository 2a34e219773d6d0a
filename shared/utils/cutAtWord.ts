/** The beginning of a text, of at most so many characters. Neither a word nor an emoji is cut in half. */
export function cutAtWord(text: string, length: number): string {
  const beginning = Array.from(text.slice(0, 2 * length))
    .slice(0, length)
    .join('')
  const next = text.charAt(beginning.length)
  // What is longer than a word is a text without blanks.
  return next.trim() ? beginning.replace(/\s+\S{0,30}$/, '') : beginning.trimEnd()
}
