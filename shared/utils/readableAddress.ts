/** "https://example.com/menú" for "https://example.com/men%C3%BA", as people know it; blanks stay written out. */
export function readableAddress(url: string): string {
  try {
    return decodeURI(url.replaceAll('%20', '%2520'))
  } catch {
    return url // It holds a "%" that stands for itself.
  }
}
