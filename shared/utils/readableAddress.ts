/** Decodes a URL for display: "https://example.com/menú" for "https://example.com/men%C3%BA". Spaces stay encoded. */
export function readableAddress(url: string): string {
  try {
    return decodeURI(url.replaceAll('%20', '%2520'))
  } catch {
    return url // It contains a "%" that encodes nothing.
  }
}
