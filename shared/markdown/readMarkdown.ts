import type { Root } from 'mdast'
import remarkMath from 'remark-math'
import { type PluggableList, unified } from 'unified'

import { writeAlert } from './alerts.ts'
import { createParser } from './createParser.ts'
import { forEachNode } from './forEachNode.ts'
import { remarkFormulas } from './formulas.ts'
import { readTags } from './readTags.ts'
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

const parse = createParser(markdownSyntax())
const transformer = unified().use(markdownSyntax()).freeze()

/** Reads a text. What a model wrote goes through `toPlainMarkdown` first. */
export function readMarkdown(text: string): Root {
  const tree = transformer.runSync(parse(text), text) as Root
  forEachNode(tree, (node) => {
    writeAlert(node)
    readTags(node)
  })
  return tree
}
