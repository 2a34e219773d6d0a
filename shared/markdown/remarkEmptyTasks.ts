import type { Nodes, Root } from 'mdast'

import { forEachNode } from './forEachNode.ts'

/** A box with nothing behind it, such as the last one of a list that goes on tomorrow, is one all the same. */
export const remarkEmptyTasks = () => (tree: Root) => forEachNode(tree, readEmptyTask)

function readEmptyTask(node: Nodes): void {
  const text = node.type === 'listItem' && node.children[0]
  if (!text || text.type !== 'paragraph' || text.children.length !== 1) return
  const [word] = text.children
  const box = word?.type === 'text' && /^\[([ x])\]$/i.exec(word.value)
  if (!box) return
  node.checked = box[1] !== ' '
  text.children = []
}
