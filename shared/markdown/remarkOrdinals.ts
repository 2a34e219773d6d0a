import type { Root, Text } from 'mdast'
import type { VFile } from 'vfile'

import { forEachNode } from './forEachNode.ts'

/**
 * "- 12. May: Party" and "- 1. FC Köln" are items whose words begin with a number; by the letter each holds a list of one, and
 * in documents its sign would stand on a line alone. A text may come here several times.
 */
export function remarkOrdinals() {
  return (tree: Root, file: VFile) =>
    forEachNode(tree, (node) => {
      if (node.type !== 'listItem') return
      const [list, ...rest] = node.children
      if (list?.type !== 'list' || !list.ordered || list.children.length > 1) return
      const { checked, children } = list.children[0]!
      const [words, ...more] = children
      if (typeof checked === 'boolean' || words?.type !== 'paragraph') return
      const source = String(file)
      const { start } = list.position!
      if (source.slice(node.position!.start.offset, start.offset).includes('\n')) return
      const number: Text = {
        type: 'text',
        value: `${source.slice(start.offset, words.position!.start.offset).trim()} `,
        position: { start, end: words.position!.start },
      }
      node.children = [{ ...words, children: [number, ...words.children] }, ...more, ...rest]
    })
}
