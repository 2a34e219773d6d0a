interface ListedCitation {
  number: number
  url: string
  title: string
}

/** Addresses and titles go no further than other programs read them. */
const MAX_LENGTH = 1999

/** A line for each source: "[1] [Title](address)". */
export const formatCitations = (citations: readonly ListedCitation[]): string =>
  citations
    .map(({ number, url, title }) => {
      const name = (title || url).slice(0, MAX_LENGTH)
      return `[${number}] ${url ? `[${name}](${url.slice(0, MAX_LENGTH)})` : name}`
    })
    .join('\n\n')
