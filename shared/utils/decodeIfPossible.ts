/** As it was meant before it became a part of an address. */
export function decodeIfPossible(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text // A lone "%" stands for itself.
  }
}
