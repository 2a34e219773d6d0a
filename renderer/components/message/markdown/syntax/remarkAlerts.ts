import { forEachNode } from '@shared/markdown/forEachNode'
import type { Paragraph, Root } from 'mdast'

const MARK = /^\[!(note|tip|important|warning|caution)\][^\S\n]*(?:\n|$)/i

/** Quotes that begin with `[!NOTE]` and the like become boxes with a title. */
export function remarkAlerts() {
  return (tree: Root) =>
    forEachNode(tree, (quote) => {
      if (quote.type !== 'blockquote') return
      const [paragraph] = quote.children
      const text = paragraph?.type === 'paragraph' && paragraph.children[0]
      const kind = text && text.type === 'text' && MARK.exec(text.value)?.[1]?.toLowerCase()
      if (!kind) return
      const title: Paragraph = {
        type: 'paragraph',
        data: { hProperties: { className: ['markdown-alert-title'] } },
        children: [{ type: 'text', value: kind[0]!.toUpperCase() + kind.slice(1) }],
      }
      const rest = { ...text, value: text.value.replace(MARK, '') }
      const words = [...(rest.value ? [rest] : []), ...paragraph.children.slice(1)]
      const body: Paragraph[] = words.length > 0 ? [{ ...paragraph, children: words }] : []
      quote.children = [title, ...body, ...quote.children.slice(1)]
      quote.data = { hName: 'div', hProperties: { className: ['markdown-alert', `markdown-alert-${kind}`] } }
    })
}
