import { readAlert } from '@shared/markdown/alerts'
import { forEachNode } from '@shared/markdown/forEachNode'
import type { Root } from 'mdast'

/** Quotes that begin with `[!NOTE]` and the like become boxes with a title. */
export function remarkAlerts() {
  return (tree: Root) =>
    forEachNode(tree, (quote) => {
      const kind = quote.type === 'blockquote' && readAlert(quote)
      if (!kind) return
      quote.children[0]!.data = { hProperties: { className: ['markdown-alert-title'] } }
      quote.data = { hName: 'div', hProperties: { className: ['markdown-alert', `markdown-alert-${kind}`] } }
    })
}
