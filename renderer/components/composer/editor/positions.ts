import type { Node } from '@tiptap/pm/model'

import type { ComposerNode } from '../document/composerDocument'
import {
  COMPOSER_TOKEN_NODE_NAME,
  normalizeComposerTokenAttrs,
  restoredTextSuffixOf,
} from '../document/composerToken'

/** A paragraph a line: long texts stay quick that way, and each line has its own direction. */
export function toParagraphs(content: readonly ComposerNode[]): ComposerNode[] {
  const lines: ComposerNode[][] = [[]]
  for (const node of content) {
    if (node.type === 'hardBreak') lines.push([])
    else lines.at(-1)!.push(node)
  }
  return lines.map((line) => ({ type: 'paragraph', ...(line.length > 0 && { content: line }) }))
}

/** How long an inline node is in the draft's text. */
function lengthOf({ type, text, attrs }: Node): number {
  if (type.name !== COMPOSER_TOKEN_NODE_NAME) return text?.length ?? 0
  const token = normalizeComposerTokenAttrs(attrs)
  return (token.promptText?.length ?? 0) + restoredTextSuffixOf(token).length
}

/** The place in the draft's text of a position in the document. */
export function offsetAt(doc: Node, position: number): number {
  let offset = 0
  doc.forEach((paragraph, start, index) => {
    if (start > position) return
    if (index > 0 && start < position) offset += 1
    paragraph.forEach((node, place) => {
      const from = start + 1 + place
      if (from + node.nodeSize <= position) offset += lengthOf(node)
      else if (from < position) offset += position - from
    })
  })
  return offset
}

/** The first position that has so much text before it. */
export function positionAt(doc: Node, offset: number): number {
  let rest = offset
  let found: number | undefined
  doc.forEach((paragraph, start, index) => {
    if (found !== undefined) return
    if (index > 0) rest -= 1
    paragraph.forEach((node, place) => {
      if (found !== undefined) return
      const length = lengthOf(node)
      if (rest <= 0) found = start + 1 + place
      else if (rest < length) found = start + 1 + place + (node.isText ? rest : node.nodeSize)
      else rest -= length
    })
    if (rest <= 0) found ??= start + 1 + paragraph.content.size
  })
  return found ?? doc.content.size - 1
}
