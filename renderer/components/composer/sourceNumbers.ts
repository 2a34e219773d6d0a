import type { MessagePart } from '@shared/data/message'

import { mapMarkdownOutsideCode } from '../message/citations/markers'
import { resolveMessageCitations } from '../message/citations/toolCitations'

const MARKER = /\[cite:([\w-]+)\]/g
const NUMBER = /\[(\d+)\](?![(:])/g

/** The sources that an answer names, as the page numbers them. */
function numberSources(parts: readonly MessagePart[]): { ids: string[]; numbers: Map<string, number> } {
  const { byId } = resolveMessageCitations(parts)
  const text = parts.map((part) => (part.type === 'text' ? part.text : '')).join('\n\n')
  const ids: string[] = []
  const numbers = new Map<string, number>()
  // Numbers of its own would be taken for those of sources.
  if (byId.size === 0 || text.search(NUMBER) >= 0) return { ids, numbers }
  for (const [, id = ''] of text.matchAll(MARKER)) {
    const source = byId.get(id)
    if (!source || numbers.has(id)) continue
    const known = ids.findIndex((other) => byId.get(other) === source)
    numbers.set(id, known < 0 ? ids.push(id) : known + 1)
  }
  return { ids, numbers }
}

/** For whoever edits an answer: the numbers of the page instead of ids. */
export function showSourceNumbers(text: string, parts: readonly MessagePart[]): string {
  const { numbers } = numberSources(parts)
  if (numbers.size === 0) return text
  return mapMarkdownOutsideCode(text, (stretch) =>
    stretch.replace(MARKER, (marker, id: string) => (numbers.has(id) ? `[${numbers.get(id)}]` : marker)),
  )
}

/** The way back, when the answer is stored. */
export function restoreSourceIds(text: string, parts: readonly MessagePart[]): string {
  const { ids } = numberSources(parts)
  if (ids.length === 0) return text
  return mapMarkdownOutsideCode(text, (stretch) =>
    stretch.replace(NUMBER, (mark, number: string) => {
      const id = ids[Number(number) - 1]
      return id ? `[cite:${id}]` : mark
    }),
  )
}
