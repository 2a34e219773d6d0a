import type { Nodes } from 'mdast'
import remarkGfm from 'remark-gfm'
import remarkParse from 'remark-parse'
import { unified } from 'unified'

const parser = unified().use(remarkParse).use(remarkGfm)

const BLOCKS = new Set<Nodes['type']>(['paragraph', 'heading', 'code', 'tableCell', 'listItem', 'blockquote'])

/** The text that readers of a Markdown text see, a line for each block. */
export function markdownToPlainText(markdown: string): string {
  let text = ''
  const read = (node: Nodes): void => {
    if (node.type === 'html' || node.type === 'definition') return
    if ('value' in node) text += node.value
    else if (node.type === 'break') text += '\n'
    else if ('children' in node) node.children.forEach(read)
    if (BLOCKS.has(node.type) && !text.endsWith('\n')) text += '\n'
  }
  read(parser.parse(markdown))
  return text.trimEnd()
}

/** The beginning of a text on one line, for cards and lists; what holds nothing to read stays as it is written. */
export const previewMarkdown = (markdown: string): string =>
  (markdownToPlainText(markdown) || markdown).replace(/\s+/g, ' ').trim()
