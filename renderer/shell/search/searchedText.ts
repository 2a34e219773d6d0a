let wanted = ''

/** What the search over everything begins with when it opens next. */
export const beginSearchWith = (text: string): void => void (wanted = text)

export function takeSearchedText(): string {
  const text = wanted
  wanted = ''
  return text
}
