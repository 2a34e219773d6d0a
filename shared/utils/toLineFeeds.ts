/** Most texts have no other line ends, and the pattern takes long to find none. */
export const toLineFeeds = (text: string): string =>
  text.includes('\r') ? text.replaceAll(/\r\n?/g, '\n') : text
