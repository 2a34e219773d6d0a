import type { Definition, Nodes, Root } from 'mdast'
import remarkMath from 'remark-math'
import { type PluggableList, unified } from 'unified'

import { writeAlert } from './alerts.ts'
import { createParser } from './createParser.ts'
import { forEachNode } from './forEachNode.ts'
import { remarkFormulas } from './formulas.ts'
import { readTags } from './readTags.ts'
import { remarkAnswer } from './remarkAnswer.ts'
import { remarkCjk } from './remarkCjk.ts'
import { remarkGfm } from './remarkGfm.ts'
import { remarkPlainDollars } from './remarkPlainDollars.ts'
import { toPlainMarkdown } from './toPlainMarkdown.ts'

/**
 * Plugins for the application's Markdown: the same wherever a text is shown, copied, exported or sent. Without
 * `singleDollarMath` a single dollar is just a dollar.
 */
export const markdownSyntax = ({ isAnswer = false, singleDollarMath = true } = {}): PluggableList => [
  remarkGfm,
  remarkMath,
  [remarkPlainDollars, { singleDollarMath }],
  remarkFormulas,
  ...(isAnswer ? [remarkAnswer] : []),
  remarkCjk,
]

function createReader(syntax: PluggableList): (text: string) => Root {
  const parse = createParser(syntax)
  const transformer = unified().use(syntax).freeze()
  return (text) => finish(transformer.runSync(parse(text), text) as Root)
}

/** Parses a text by people or programs, which follows the standard. */
export const readMarkdown = createReader(markdownSyntax())

const readMended = createReader(markdownSyntax({ isAnswer: true }))

/** Parses a model's answer, and corrects what the standard would misread. */
export const readAnswer = (text: string): Root => readMended(toPlainMarkdown(text))

function finish(tree: Root): Root {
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

/** Replaces a reference, such as "[Report][1]", by an ordinary link or image with its address. */
function followReference(node: Nodes, definitions: ReadonlyMap<string, Definition>): void {
  if (node.type !== 'linkReference' && node.type !== 'imageReference') return
  const { url, title } = definitions.get(node.identifier)!
  Object.assign(node, { type: node.type === 'linkReference' ? 'link' : 'image', url, title })
}
