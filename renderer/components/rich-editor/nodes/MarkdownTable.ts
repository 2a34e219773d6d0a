import type { JSONContent } from '@tiptap/core'
import { Table } from '@tiptap/extension-table'

const ALIGNMENTS: Readonly<Record<string, string>> = { left: ':---', center: ':---:', right: '---:' }

export const MarkdownTable = Table.extend({
  renderMarkdown: ({ content = [] }, { renderChildren }) => {
    const rows = content.filter(({ type }) => type === 'tableRow').map((row) => row.content ?? [])
    const [first] = rows
    if (!first) return ''
    const writeCell = (cell: JSONContent) =>
      (cell.content ?? [])
        .map((block) => renderChildren([block]).replaceAll(/ {2}\n/g, '<br>'))
        .join('<br>')
        .replaceAll(/(?:\r?\n)+/g, ' ')
        .replaceAll(/\\.|\|/g, (found) => (found === '|' ? '\\|' : found))
        .trim()
    const writeRow = (cells: readonly string[]) => `| ${cells.join(' | ')} |`
    const lines = rows.map((cells) => writeRow(cells.map(writeCell)))
    const edge = writeRow(first.map(({ attrs }) => ALIGNMENTS[attrs?.align as string] ?? '---'))
    const hasHeader = first.some(({ type }) => type === 'tableHeader')
    const head = hasHeader ? lines.shift()! : `|${'  |'.repeat(first.length)}`
    return [head, edge, ...lines].join('\n')
  },
})
