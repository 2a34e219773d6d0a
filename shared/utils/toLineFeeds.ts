/** Converts line ends to "\n". Most texts have no others, and the pattern takes long to find none. */
export const toLineFeeds = (text: string): string =>
  text.includes('\r') ? text.replaceAll(/\r\n?/g, '\n') : text
