import type { Definition, Nodes, Root } from 'mdast'
import remarkMath from 'remark-math'
import { type PluggableList, unified } from 'unified'

import { writeAlert } from './alerts.ts'
import { createParser } from './createParser.ts'
import { forEachNode } from './forEachNode.ts'
import { remarkFormulas } from './formulas.ts'
import { readTags } from './readTags.ts'
import { remarkCjk } from './remarkCjk.ts'
import { remarkEmptyTasks } from './remarkEmptyTasks.ts'
import { remarkGfm } from './remarkGfm.ts'
import { remarkOrdinals } from './remarkOrdinals.ts'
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
  remarkOrdinals,
  remarkEmptyTasks,
]

const parse = createParser(markdownSyntax())
const transformer = unified().use(markdownSyntax()).freeze()

/** Reads a text. What a model wrote goes through `toPlainMarkdown` first. */
export function readMarkdown(text: string): Root {
  const tree = transformer.runSync(parse(text), text) as Root
  const definitions = new Map<string, Definition>()
  forEachNode(tree, (node) => {
    if (node.type === 'definition' && !definitions.has(node.identifier))
      definitions.set(node.identifier, node)
  })
  forEachNode(tree, (node) => {
    writeAlert(node)
    readTags(node)
    followReference(node, definitions)
  })
  return tree
}

/** "[Report][1]", whose address stands elsewhere, is a link like any other. */
function followReference(node: Nodes, definitions: ReadonlyMap<string, Definition>): void {
  if (node.type !== 'linkReference' && node.type !== 'imageReference') return
  const { url, title } = definitions.get(node.identifier)!
  Object.assign(node, { type: node.type === 'linkReference' ? 'link' : 'image', url, title })
}
