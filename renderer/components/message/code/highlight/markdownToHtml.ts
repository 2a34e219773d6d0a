import type { Element, Root } from 'hast'
import Markdown from 'react-markdown'
import remarkGfm from 'remark-gfm'
import { hastToHtml } from 'shiki/core'
import { visit } from 'unist-util-visit'

import { textOf } from '../../markdown/html/headingIds'

/** Markdown as HTML; each block of code becomes what `highlight` makes of it. HTML in the text comes out as text. */
export async function markdownToHtml(
  markdown: string,
  highlight: (code: string, language: string) => Promise<Element>,
): Promise<string> {
  let document: Root = { type: 'root', children: [] }
  const keep = () => (tree: Root) => void (document = tree)
  Markdown({ children: markdown, remarkPlugins: [remarkGfm], rehypePlugins: [keep] })

  const blocks: Promise<void>[] = []
  visit(document, { tagName: 'pre' }, (pre: Element) => {
    const [code] = pre.children
    if (code?.type !== 'element') return
    const [, language = 'text'] = /language-(\S+)/.exec(String(code.properties.className)) ?? []
    blocks.push(highlight(textOf(code), language).then((coloured) => void Object.assign(pre, coloured)))
  })
  await Promise.all(blocks)
  return hastToHtml(document)
}
