import type { Element, Root } from 'hast'
import Markdown from 'react-markdown'
import { remarkGfm } from '@shared/markdown/remarkGfm'
import { hastToHtml } from 'shiki/core'

import { forEachElement, textOf } from '../../markdown/tree/walk'

/** Markdown as HTML; each block of code becomes what `highlight` makes of it. HTML in the text comes out as text. */
export async function markdownToHtml(
  markdown: string,
  highlight: (code: string, language: string) => Promise<Element>,
): Promise<string> {
  let document: Root = { type: 'root', children: [] }
  const keep = () => (tree: Root) => void (document = tree)
  Markdown({ children: markdown, remarkPlugins: [remarkGfm], rehypePlugins: [keep] })

  const blocks: Promise<void>[] = []
  forEachElement(document, (pre) => {
    const [code] = pre.children
    if (pre.tagName !== 'pre' || code?.type !== 'element') return
    const [, language = 'text'] = /language-(\S+)/.exec(String(code.properties.className)) ?? []
    blocks.push(highlight(textOf(code), language).then((coloured) => void Object.assign(pre, coloured)))
  })
  await Promise.all(blocks)
  return hastToHtml(document)
}
