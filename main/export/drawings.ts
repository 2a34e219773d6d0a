import type { Nodes, Root } from 'mdast'

import type { Drawing } from '../../shared/ipc/export.ts'
import { forEachNode } from '../../shared/markdown/forEachNode.ts'

/** Puts the pictures of diagrams in the place of their code. */
export function showDrawings(text: Root, drawings: readonly Drawing[] = []): Root {
  const draw = (node: Nodes): Nodes => {
    if (node.type !== 'code') return node
    const drawing = drawings.find(
      ({ language, code }) => language === (node.lang ?? '') && code === node.value,
    )
    if (!drawing) return node
    const { address: url, language: alt, width } = drawing
    return { type: 'paragraph', children: [{ type: 'image', url, alt, data: { hProperties: { width } } }] }
  }
  if (drawings.length === 0) return text
  forEachNode(text, (node) => {
    if ('children' in node) node.children = (node.children as Nodes[]).map(draw) as typeof node.children
  })
  return text
}
