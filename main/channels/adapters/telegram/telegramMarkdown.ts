import type { Nodes, Table } from 'mdast'
import { mendMarkdown } from '@shared/markdown/mendMarkdown'
import { remarkGfm } from '@shared/markdown/remarkGfm'
import remarkParse from 'remark-parse'
import { unified } from 'unified'

const parser = unified().use(remarkParse).use(remarkGfm)

/** What models write, in the dialect of Telegram: it refuses a message in which a single sign is left bare. */
export const toMarkdownV2 = (markdown: string): string => write(parser.parse(mendMarkdown(markdown))).trim()

const escapeText = (text: string): string => text.replace(/[\\_*[\]()~`>#+\-=|{}.!]/g, '\\$&')
const escapeCode = (text: string): string => text.replace(/[\\`]/g, '\\$&')
const escapeUrl = (url: string): string => url.replace(/[\\)]/g, '\\$&')

function write(node: Nodes): string {
  switch (node.type) {
    case 'text':
      return escapeText(node.value)
    case 'html':
      return escapeText(node.value)
    case 'inlineCode':
      return `\`${escapeCode(node.value)}\``
    case 'code':
      return `\`\`\`${escapeCode(node.lang ?? '')}\n${escapeCode(node.value)}\n\`\`\``
    case 'strong':
      return `*${inside(node)}*`
    case 'heading':
      // Bold within bold is refused.
      return `*${escapeText(plainTextOf(node))}*`
    case 'emphasis':
      return `_${inside(node)}_`
    case 'delete':
      return `~${inside(node)}~`
    case 'link':
      return `[${inside(node)}](${escapeUrl(node.url)})`
    case 'image':
      return `[${escapeText(node.alt || 'image')}](${escapeUrl(node.url)})`
    case 'break':
      return '\n'
    case 'thematicBreak':
      return '———'
    case 'blockquote':
      return blocks(node.children).replace(/^/gm, '>')
    case 'list':
      return node.children
        .map((item, index) => {
          const mark = node.ordered ? `${(node.start ?? 1) + index}\\.` : '•'
          const check = item.checked == null ? '' : item.checked ? '☑ ' : '☐ '
          return `${mark} ${check}${blocks(item.children, '\n').replace(/\n(?=.)/g, '\n   ')}`
        })
        .join('\n')
    case 'table':
      return `\`\`\`\n${escapeCode(tableAsText(node))}\n\`\`\``
    case 'root':
      return blocks(node.children)
    case 'definition':
      return escapeText(`[${node.label ?? node.identifier}]: ${node.url}`)
    default:
      return 'children' in node ? inside(node) : 'value' in node ? escapeText(node.value) : ''
  }
}

const inside = ({ children }: { children: readonly Nodes[] }): string => children.map(write).join('')
const blocks = (children: readonly Nodes[], gap = '\n\n'): string => children.map(write).join(gap)

const plainTextOf = (node: Nodes): string =>
  'children' in node ? node.children.map(plainTextOf).join('') : 'value' in node ? node.value : ''

/** Telegram has no tables, but letters of one width. */
function tableAsText({ children }: Table): string {
  const rows = children.map((row) => row.children.map(plainTextOf))
  const widths = rows[0]!.map((_, column) => Math.max(...rows.map((row) => (row[column] ?? '').length)))
  const line = (cells: readonly string[]) => cells.map((cell, at) => cell.padEnd(widths[at] ?? 0)).join(' | ')
  const [head = [], ...body] = rows
  return [line(head), widths.map((width) => '-'.repeat(width)).join('-|-'), ...body.map(line)].join('\n')
}
