import { sourceOfFormula } from '@shared/markdown/formulas'
import { readMarkdown } from '@shared/markdown/readMarkdown'
import { toPlainMarkdown } from '@shared/markdown/toPlainMarkdown'
import type { Nodes, Table } from 'mdast'

/** What sets the dialects of the platforms apart. All know bold, italics, struck text and code by the same marks. */
interface ChatDialect {
  escapeText(text: string): string
  escapeCode(code: string): string
  /** Both parts are written already. */
  link(text: string, url: string): string
  escapeUrl(url: string): string
  /** Before each line of a quote. */
  quote: string
  /** A block of code may name its language. */
  hasLanguages: boolean
}

/** Turns what models write into the dialect of a platform. Tables, which none of them has, become letters of one width. */
export function createMarkdownWriter(dialect: ChatDialect): (markdown: string) => string {
  const { escapeText, escapeCode, escapeUrl, quote, hasLanguages } = dialect
  const inside = ({ children }: { children: readonly Nodes[] }): string => children.map(write).join('')
  const blocks = (children: readonly Nodes[], gap = '\n\n'): string => children.map(write).join(gap)

  function write(node: Nodes): string {
    switch (node.type) {
      case 'text':
      case 'html':
        return escapeText(node.value)
      case 'math':
      case 'inlineMath':
        return escapeText(sourceOfFormula(node))
      case 'inlineCode':
        return `\`${escapeCode(node.value)}\``
      case 'code':
        return fenced(escapeCode(node.value), hasLanguages ? escapeCode(node.lang ?? '') : '')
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
        return dialect.link(inside(node), escapeUrl(node.url))
      case 'image':
        return dialect.link(escapeText(node.alt || 'image'), escapeUrl(node.url))
      case 'break':
        return '\n'
      case 'thematicBreak':
        return '———'
      case 'blockquote':
        return blocks(node.children).replace(/^/gm, quote)
      case 'list':
        return node.children
          .map((item, index) => {
            const mark = node.ordered ? escapeText(`${(node.start ?? 1) + index}.`) : '•'
            const check = item.checked == null ? '' : item.checked ? '☑ ' : '☐ '
            return `${mark} ${check}${blocks(item.children, '\n').replace(/\n(?=.)/g, '\n   ')}`
          })
          .join('\n')
      case 'table':
        return fenced(escapeCode(tableAsText(node)))
      case 'root':
        return blocks(node.children)
      case 'footnoteReference':
        return escapeText(`[${node.label ?? node.identifier}]`)
      case 'footnoteDefinition':
        return escapeText(`[${node.label ?? node.identifier}] `) + blocks(node.children)
      case 'definition':
        return escapeText(`[${node.label ?? node.identifier}]: ${node.url}`)
      default:
        return 'children' in node ? inside(node) : 'value' in node ? escapeText(node.value) : ''
    }
  }
  return (markdown) => write(readMarkdown(toPlainMarkdown(markdown))).trim()
}

const fenced = (code: string, language = '') => `\`\`\`${language}\n${code}\n\`\`\``

function plainTextOf(node: Nodes): string {
  if (node.type === 'math' || node.type === 'inlineMath') return sourceOfFormula(node)
  if (node.type === 'break') return ' '
  return 'children' in node ? node.children.map(plainTextOf).join('') : 'value' in node ? node.value : ''
}

function tableAsText({ children }: Table): string {
  const rows = children.map((row) => row.children.map(plainTextOf))
  const widths = rows[0]!.map((_, column) => Math.max(...rows.map((row) => (row[column] ?? '').length)))
  const line = (cells: readonly string[]) => cells.map((cell, at) => cell.padEnd(widths[at] ?? 0)).join(' | ')
  const [head = [], ...body] = rows
  return [line(head), widths.map((width) => '-'.repeat(width)).join('-|-'), ...body.map(line)].join('\n')
}

/** For platforms that read Markdown as it is, but know no tables. */
export function withoutTables(markdown: string): string {
  const text = toPlainMarkdown(markdown)
  if (!text.includes('|')) return text
  const tables = readMarkdown(text).children.filter((node) => node.type === 'table')
  return tables.reduceRight((rest, table) => {
    const { start, end } = table.position!
    return rest.slice(0, start.offset) + fenced(tableAsText(table)) + rest.slice(end.offset)
  }, text)
}
