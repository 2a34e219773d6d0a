/** Truncates a text to a number of characters, without cutting a word or an emoji in half. */
export function cutAtWord(text: string, length: number): string {
  const beginning = Array.from(text.slice(0, 2 * length))
    .slice(0, length)
    .join('')
  const next = text.charAt(beginning.length)
  // A run of more than 30 characters is not a word, but text without spaces.
  return next.trim() ? beginning.replace(/\s+\S{0,30}$/, '') : beginning.trimEnd()
}
