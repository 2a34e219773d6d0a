import type { MessagePart } from '@shared/data/message'

import { toExportableCitations } from './toolCitations'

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

/** An answer that names its sources by numbers, as on the screen, with what these mean at its end. */
export function withListedSources(answer: string, parts: readonly MessagePart[]): string {
  const { content, cited } = toExportableCitations(answer, parts)
  const named = cited.filter(({ number }) => content.includes(`[${number}]`))
  return [content.trimEnd(), formatCitations(named)].filter(Boolean).join('\n\n')
}
