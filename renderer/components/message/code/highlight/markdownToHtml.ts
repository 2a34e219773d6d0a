import { PLAIN_FOOTNOTES } from '@shared/markdown/footnotes'
import { type Formula, sourceOfFormula } from '@shared/markdown/formulas'
import { readMarkdown } from '@shared/markdown/readMarkdown'
import { withoutHtml } from '@shared/markdown/withoutHtml'
import type { Element, Root, Text } from 'hast'
import type { Delete } from 'mdast'
import Markdown, { type Options } from 'react-markdown'
import { hastToHtml } from 'shiki/core'

import { readAs } from '../../markdown/tree/MarkdownWriter'
import { forEachElement, textOf } from '../../markdown/tree/walk'

/**
 * Markdown as HTML for other programs; each block of code becomes what `highlight` makes of it. Formulas come out as TeX, and
 * of HTML in the text what Markdown could say. What a model wrote goes through `writeAnswer` first.
 */
export async function markdownToHtml(
  markdown: string,
  highlight: (code: string, language: string) => Promise<Element>,
): Promise<string> {
  let document: Root = { type: 'root', children: [] }
  const keep = () => (tree: Root) => void (document = tree)
  Markdown({
    remarkPlugins: [[readAs, withoutHtml(readMarkdown(markdown))]],
    remarkRehypeOptions: { handlers: HANDLERS, ...PLAIN_FOOTNOTES },
    rehypePlugins: [keep],
    // `dropAddresses` chooses; the usual choice has no pictures that stand in the text itself.
    urlTransform: (url) => url,
  })
  const blocks: Promise<void>[] = []
  forEachElement(document, (element) => {
    dropAddresses(element)
    element.children = element.children.map(writeBox)
    const [code] = element.children
    if (element.tagName !== 'pre' || code?.type !== 'element') return
    const [, language = 'text'] = /language-(\S+)/.exec(String(code.properties.className)) ?? []
    blocks.push(highlight(textOf(code), language).then((coloured) => void Object.assign(element, coloured)))
  })
  await Promise.all(blocks)
  return hastToHtml(document)
}

const toText = (value: string): Text => ({ type: 'text', value })
const HANDLERS: NonNullable<Options['remarkRehypeOptions']>['handlers'] = {
  // Word processors don't strike what stands in "del".
  delete: (state, node: Delete) => toElement('s', state.all(node) as Element['children']),
  inlineMath: (_, formula: Formula) => toText(sourceOfFormula(formula)),
  math: (_, formula: Formula) => toElement('p', [toText(sourceOfFormula(formula))]),
}

const toElement = (tagName: string, children: Element['children'] = []): Element => ({
  type: 'element',
  tagName,
  properties: {},
  children,
})

/** What is done: the boxes of a page go nowhere else. */
const writeBox = (node: Element['children'][number]) =>
  node.type === 'element' && node.tagName === 'input' ? toText(node.properties['checked'] ? '☑' : '☐') : node

/** Elsewhere an address within the text, or beside it, would lead into this program. Pictures on the disk are put into the copy. */
function dropAddresses({ properties }: Element): void {
  for (const name of ['href', 'src']) {
    const address = String(properties[name] ?? 'https:')
    const isFile = name === 'src' && /^file:/i.test(address)
    if (!isFile && !/^(?:https?:|mailto:|data:image\/(?:png|jpeg);)/i.test(address)) delete properties[name]
  }
}
