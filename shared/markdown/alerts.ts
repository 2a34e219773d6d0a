import type { Blockquote, Nodes, Paragraph } from 'mdast'

const MARK = /^\[!(note|tip|important|warning|caution)\][^\S\n]*(?:\n|$)/i

/** Turns a `[!NOTE]` alert into a quote with a bold title, for outputs without alert boxes. */
export function writeAlert(node: Nodes): void {
  if (node.type !== 'blockquote' || !readAlert(node)) return
  const title = node.children[0] as Paragraph
  title.children = [{ type: 'strong', children: title.children }]
}

/**
 * Reads a quote that begins with `[!NOTE]` or the like, which becomes its title. Returns the kind of alert in lower
 * case; undefined for ordinary quotes.
 */
export function readAlert(quote: Blockquote): string | undefined {
  const [paragraph] = quote.children
  const text = paragraph?.type === 'paragraph' && paragraph.children[0]
  const kind = text && text.type === 'text' && MARK.exec(text.value)?.[1]?.toLowerCase()
  if (!kind) return undefined
  const name = { type: 'text', value: kind[0]!.toUpperCase() + kind.slice(1) } as const
  const title: Paragraph = { type: 'paragraph', children: [name] }
  const rest = { ...text, value: text.value.replace(MARK, '') }
  const others = paragraph.children.slice(paragraph.children[1]?.type === 'break' ? 2 : 1)
  const words = [...(rest.value ? [rest] : []), ...others]
  const body: Paragraph[] = words.length > 0 ? [{ ...paragraph, children: words }] : []
  quote.children = [title, ...body, ...quote.children.slice(1)]
  return kind
}
