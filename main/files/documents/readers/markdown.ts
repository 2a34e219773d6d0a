import TurndownService from 'turndown'

/** Markdown with headings, lists and tables; nothing that only a browser needs. */
export function htmlToMarkdown(html: string): string {
  return service().turndown(html).trim()
}

let turndown: TurndownService | undefined

function service(): TurndownService {
  if (turndown) return turndown
  turndown = new TurndownService({
    headingStyle: 'atx',
    codeBlockStyle: 'fenced',
    bulletListMarker: '-',
    // An empty cell still holds its column.
    blankReplacement: (_content, node) => {
      if (isCell(node)) return cell('', node)
      return (node as { isBlock?: boolean }).isBlock ? '\n\n' : ''
    },
  })
  turndown.remove(['title', 'script', 'style', 'noscript'])
  turndown.addRule('cell', { filter: ['th', 'td'], replacement: (content, node) => cell(content, node) })
  turndown.addRule('row', {
    filter: 'tr',
    replacement: (content, node) => {
      const isFirst = node.closest('table')?.querySelector('tr') === node
      const line = `|${'---|'.repeat(node.querySelectorAll('th, td').length)}`
      return `\n${content}${isFirst ? `\n${line}` : ''}`
    },
  })
  turndown.addRule('table', { filter: 'table', replacement: (content) => `\n\n${content.trim()}\n\n` })
  turndown.addRule('table part', {
    filter: ['thead', 'tbody', 'tfoot'],
    replacement: (content) => content,
  })
  return turndown
}

const isCell = ({ nodeName }: Node) => nodeName === 'TD' || nodeName === 'TH'

function cell(content: string, node: Node): string {
  const text = content
    .trim()
    .replace(/\s*\n\s*/g, ' ')
    .replaceAll('|', '\\|')
  return `${node.previousSibling && isCell(node.previousSibling) ? '' : '| '}${text} | `
}
