import type { Nodes, Root } from 'mdast'
import remarkMath from 'remark-math'
import remarkParse from 'remark-parse'
import { type PluggableList, unified } from 'unified'

import { forEachNode } from './forEachNode.ts'
import { remarkCjk } from './remarkCjk.ts'
import { remarkGfm } from './remarkGfm.ts'
import { remarkPlainDollars } from './remarkPlainDollars.ts'

/**
 * What a text may hold: the same wherever it is shown, copied, exported or sent. Without `singleDollarMath` a single dollar
 * is just a dollar.
 */
export const markdownSyntax = ({ singleDollarMath = true } = {}): PluggableList => [
  remarkGfm,
  remarkCjk,
  remarkMath,
  [remarkPlainDollars, { singleDollarMath }],
]

const reader = unified().use(remarkParse).use(markdownSyntax()).freeze()

/** Reads a text. What a model wrote goes through `toPlainMarkdown` first. */
export function readMarkdown(text: string): Root {
  const tree = reader.runSync(reader.parse(text), text) as Root
  forEachNode(tree, breakLines)
  return tree
}

/** Tables have no other way to say it. */
function breakLines(node: Nodes): void {
  if (!('children' in node) || node.type === 'root') return
  node.children = node.children.map((child) =>
    child.type === 'html' && /^<br\s*\/?>$/i.test(child.value)
      ? { type: 'break', position: child.position }
      : child,
  ) as typeof node.children
}
