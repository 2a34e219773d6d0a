/** URL-decodes a text; one that is not validly encoded is returned unchanged. */
export function decodeIfPossible(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text // A lone "%" stands for itself.
  }
}
