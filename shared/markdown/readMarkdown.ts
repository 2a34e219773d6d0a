import type { Nodes, PhrasingContent, Root } from 'mdast'
import remarkMath from 'remark-math'
import { type PluggableList, unified } from 'unified'

import { createParser } from './createParser.ts'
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

const parse = createParser(markdownSyntax())
const transformer = unified().use(markdownSyntax()).freeze()

/** Reads a text. What a model wrote goes through `toPlainMarkdown` first. */
export function readMarkdown(text: string): Root {
  const tree = transformer.runSync(parse(text), text) as Root
  forEachNode(tree, readTags)
  return tree
}

/** Some tags say what Markdown has no way to say: a new line in a table, and bold text that ends within a word. */
function readTags(node: Nodes): void {
  if (!('children' in node)) return
  const isText = TEXTS.has(node.type)
  const children = node.children.map((child) => {
    if (child.type !== 'html' || !/^<br\s*\/?>$/i.test(child.value)) return child
    const { position } = child
    const line = { type: 'break', position } as const
    return isText ? line : { type: 'paragraph', position, children: [line] }
  })
  node.children = (isText ? joinFormats(children as PhrasingContent[]) : children) as typeof node.children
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

const FORMATS: Readonly<Record<string, 'strong' | 'emphasis' | 'delete'>> = {
  '<strong>': 'strong',
  '<b>': 'strong',
  '<em>': 'emphasis',
  '<i>': 'emphasis',
  '<del>': 'delete',
  '<s>': 'delete',
}

function joinFormats(nodes: readonly PhrasingContent[]): PhrasingContent[] {
  const tagOf = (node: PhrasingContent) => (node.type === 'html' ? node.value.toLowerCase() : '')
  const joined: PhrasingContent[] = []
  const unclosed = new Set<string>()
  for (let at = 0; at < nodes.length; at++) {
    const node = nodes[at]!
    const tag = tagOf(node)
    const type = unclosed.has(tag) ? undefined : FORMATS[tag]
    let end = at + 1
    if (type) while (end < nodes.length && tagOf(nodes[end]!) !== tag.replace('<', '</')) end += 1
    if (type && end < nodes.length) {
      joined.push({ type, children: nodes.slice(at + 1, end), position: node.position })
      at = end
    } else {
      joined.push(node)
      unclosed.add(tag)
    }
  }
  return joined
}
