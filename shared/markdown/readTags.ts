import type { Nodes, Parent, PhrasingContent } from 'mdast'

/** Text in a format for which Markdown has no syntax, such as the 2 of "H<sub>2</sub>O". */
export interface Tagged extends Parent {
  type: 'tagged'
  tag: 'sub' | 'sup' | 'u' | 'mark' | 'kbd'
  children: PhrasingContent[]
}

declare module 'mdast' {
  interface PhrasingContentMap {
    tagged: Tagged
  }
  interface RootContentMap {
    tagged: Tagged
  }
}

/**
 * Reads the tags for what Markdown can't express: a line break in a table cell, and bold text that ends within a word.
 */
export function readTags(node: Nodes): void {
  if (!('children' in node)) return
  const isText = holdsWords(node)
  const children = node.children.map((child, index) => {
    if (!isBreak(child)) {
      // "<br>" has ended the line already, so spaces and line ends after it are dropped.
      const isRest = child.type === 'text' && isBreak(node.children[index - 1])
      return isRest ? { ...child, value: child.value.trimStart() } : child
    }
    const { position } = child
    const line = { type: 'break', position } as const
    return isText ? line : { type: 'paragraph', position, children: [line] }
  })
  node.children = (isText ? joinFormats(children as PhrasingContent[]) : children) as typeof node.children
}

const isBreak = (node?: Nodes) => node?.type === 'html' && /^<br\s*\/?>$/i.test(node.value)

/** Whether a node contains text instead of blocks. */
export const holdsWords = ({ type }: Nodes): boolean => TEXTS.has(type)

const TEXTS: ReadonlySet<Nodes['type']> = new Set([
  'paragraph',
  'heading',
  'tableCell',
  'emphasis',
  'strong',
  'delete',
  'link',
  'linkReference',
  'tagged',
])

const tagged = (tag: Tagged['tag']) => ({ type: 'tagged', tag, data: { hName: tag } }) as const
const FORMATS: Readonly<
  Record<string, { type: 'strong' | 'emphasis' | 'delete' } | ReturnType<typeof tagged>>
> = {
  '<strong>': { type: 'strong' },
  '<b>': { type: 'strong' },
  '<em>': { type: 'emphasis' },
  '<i>': { type: 'emphasis' },
  '<del>': { type: 'delete' },
  '<s>': { type: 'delete' },
  '<sub>': tagged('sub'),
  '<sup>': tagged('sup'),
  '<u>': tagged('u'),
  '<mark>': tagged('mark'),
  '<kbd>': tagged('kbd'),
}

function joinFormats(nodes: readonly PhrasingContent[]): PhrasingContent[] {
  const tagOf = (node: PhrasingContent) => (node.type === 'html' ? node.value.toLowerCase() : '')
  const joined: PhrasingContent[] = []
  const unclosed = new Set<string>()
  for (let at = 0; at < nodes.length; at++) {
    const node = nodes[at]!
    const tag = tagOf(node)
    const format = unclosed.has(tag) ? undefined : FORMATS[tag]
    let end = at + 1
    if (format) while (end < nodes.length && tagOf(nodes[end]!) !== tag.replace('<', '</')) end += 1
    if (format && end < nodes.length) {
      const [start, last] = [node.position?.start, nodes[end]!.position?.end]
      const position = start && last && { start, end: last }
      joined.push({ ...format, children: nodes.slice(at + 1, end), position })
      at = end
    } else {
      joined.push(node)
      unclosed.add(tag)
    }
  }
  return joined
}
