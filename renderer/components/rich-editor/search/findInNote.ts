import type { Node } from '@tiptap/pm/model'

import { findTextMatches, type SearchOptions } from '../../message/find'

/** By the places of the document. */
export interface NoteMatch {
  from: number
  to: number
}

/** Stands for a picture or a formula, in which no words are found. */
const OBJECT = '\uFFFC'
/** What separates words takes one place in the document, too. */
const LINE_ENDS = new Set(['hardBreak', 'softBreak'])

/** Where a note has a text as it is read, also when some of its letters are bold. */
export function findInNote(doc: Node, searched: string, options?: SearchOptions): NoteMatch[] {
  const matches: NoteMatch[] = []
  if (!searched) return matches
  doc.descendants((node, place) => {
    if (!node.isTextblock) return true
    const text = node.textBetween(0, node.content.size, null, ({ type }) =>
      LINE_ENDS.has(type.name) ? ' ' : OBJECT,
    )
    for (const { start, end } of findTextMatches(text, searched, { ...options, foldsAccents: true }))
      matches.push({ from: place + 1 + start, to: place + 1 + end })
    return false
  })
  return matches
}

const asTyped = (text: string): string => text.normalize().toLowerCase().replaceAll(/\s/g, ' ')

/**
 * The matches that may all be replaced at once: "πού" is another word than "που", and nobody sees all of them. Only where
 * no match has the accents that were typed, they didn't matter.
 */
export function findReplaceable(doc: Node, matches: readonly NoteMatch[], searched: string) {
  const same = matches.filter(
    ({ from, to }) => asTyped(doc.textBetween(from, to, ' ', ' ')) === asTyped(searched),
  )
  return same.length > 0 ? same : matches
}
