import type { Nodes } from 'mdast'
import { readAnswer } from '@shared/markdown/readMarkdown'

import { findTextMatches, type SearchOptions } from '@renderer/components/message/find'

/**
 * Where a text has the words. Of folded code only the lines in sight are in the page, and some code is drawn as a picture,
 * so places in code are told by its lines.
 */
export interface TextPlace {
  /** Counts from 0: in the line of the code, or in all that isn't code. */
  occurrence: number
  /** Its place among the code blocks of the text, and the line in it. */
  code?: { block: number; line: number }
}

/** What readers see of a text: pieces without code, and each code block. */
export interface SearchPiece {
  text: string
  isCode: boolean
}

const BLOCKS = new Set<Nodes['type']>(['paragraph', 'heading', 'tableCell', 'listItem', 'blockquote'])
/** Formulas are drawn in pieces in which no word is found again. */
const UNREADABLE = new Set<Nodes['type']>(['html', 'definition', 'math', 'inlineMath'])

export function readSearchPieces(markdown: string): SearchPiece[] {
  const pieces: SearchPiece[] = []
  let text = ''
  const endPiece = () => {
    if (text) pieces.push({ text, isCode: false })
    text = ''
  }
  const read = (node: Nodes): void => {
    if (node.type === 'code') {
      endPiece()
      pieces.push({ text: node.value, isCode: true })
    } else if (UNREADABLE.has(node.type)) text += '\n'
    else if ('value' in node) text += node.value
    else if (node.type === 'break') text += '\n'
    else if ('children' in node) node.children.forEach(read)
    if (BLOCKS.has(node.type)) text += '\n'
  }
  read(readAnswer(markdown))
  endPiece()
  return pieces
}

/** In the order in which they are read. */
export function findTextPlaces(
  pieces: readonly SearchPiece[],
  query: string,
  options: SearchOptions,
): TextPlace[] {
  let blocks = 0
  let others = 0
  return pieces.flatMap(({ text, isCode }): TextPlace[] => {
    if (!isCode) return findTextMatches(text, query, options).map(() => ({ occurrence: others++ }))
    const block = blocks++
    if (findTextMatches(text, query, options).length === 0) return []
    return text.split('\n').flatMap((line, index) =>
      findTextMatches(line, query, options).map((_, occurrence) => ({
        occurrence,
        code: { block, line: index },
      })),
    )
  })
}
