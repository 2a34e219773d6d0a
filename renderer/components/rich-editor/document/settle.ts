import { Fragment, type Node } from '@tiptap/pm/model'

const BREAKS = new Set(['softBreak', 'hardBreak'])

const isCode = ({ marks }: Node): boolean => marks.some(({ type }) => type.name === 'code')

/**
 * A node as Markdown can hold it: without the blanks at the ends of its lines. They are there while somebody writes, and must
 * not make another text of what was read.
 */
export function settle(node: Node): Node {
  if (node.isLeaf || node.type.spec.code) return node
  if (!node.isTextblock) return node.copy(Fragment.from(node.children.map(settle)))
  const ends = trimLines(node.children, (text) => text.trimEnd(), -1)
  return node.copy(Fragment.from(trimLines(ends, (text) => text.trimStart(), 1)))
}

/** `direction`: 1 for the beginnings of lines, -1 for their ends. */
function trimLines(nodes: readonly Node[], trim: (text: string) => string, direction: 1 | -1): Node[] {
  const trimmed: Node[] = []
  let isEdge = true
  let isFirst = true
  for (const node of direction > 0 ? nodes : nodes.toReversed()) {
    const isBreak = BREAKS.has(node.type.name)
    if (isBreak && isFirst) continue
    const text = isEdge && node.isText && !isCode(node) ? trim(node.text!) : node.text
    if (text === '') continue
    trimmed.push(node.isText && text !== node.text ? node.type.schema.text(text!, node.marks) : node)
    isEdge = isBreak
    isFirst = false
  }
  return direction > 0 ? trimmed : trimmed.toReversed()
}
