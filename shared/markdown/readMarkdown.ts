import type { Nodes, Root } from 'mdast'
import remarkMath from 'remark-math'
import remarkParse from 'remark-parse'
import { type PluggableList, unified } from 'unified'

import { forEachNode } from './forEachNode.ts'
import { remarkFormulas } from './formulas.ts'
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
  remarkFormulas,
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
  if (!('children' in node)) return
  const isText = TEXTS.has(node.type)
  node.children = node.children.map((child) => {
    if (child.type !== 'html' || !/^<br\s*\/?>$/i.test(child.value)) return child
    const { position } = child
    const line = { type: 'break', position } as const
    return isText ? line : { type: 'paragraph', position, children: [line] }
  }) as typeof node.children
}

/** What holds words, and no blocks. */
const TEXTS: ReadonlySet<Nodes['type']> = new Set([
  'paragraph',
  'heading',
  'tableCell',
  'emphasis',
  'strong',
  'delete',
  'link',
  'linkReference',
])
