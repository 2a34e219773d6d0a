import { sourceOfFormula } from '@shared/markdown/formulas'
import { readAnswer } from '@shared/markdown/readMarkdown'
import { numbersOf } from '@shared/markdown/remarkAnswer'
import { withPlainWords } from '@shared/markdown/withoutHtml'
import type { Nodes } from 'mdast'

const BLOCKS = new Set<Nodes['type']>([
  'paragraph',
  'heading',
  'code',
  'math',
  'tableCell',
  'listItem',
  'blockquote',
])

/** The text that readers of an answer see, a line for each block. */
export function markdownToPlainText(markdown: string): string {
  let text = ''
  const read = (node: Nodes): void => {
    if (node.type === 'definition') return
    if (node.type === 'math' || node.type === 'inlineMath') text += sourceOfFormula(node)
    else if ('value' in node) text += node.value
    else if (node.type === 'break') text += '\n'
    else if ('children' in node) node.children.forEach(read)
    if (BLOCKS.has(node.type) && !text.endsWith('\n')) text += '\n'
  }
  read(withPlainWords(readAnswer(markdown)))
  return text.trimEnd()
}

/**
 * The same for a text that goes on without Markdown: its blocks stay apart, and lists keep their marks. `writeDeleted`: what is
 * struck out.
 */
export const markdownToPlainDocument = (markdown: string, writeDeleted = (text: string) => text): string =>
  writePlain(withPlainWords(readAnswer(markdown)), writeDeleted)

function writePlain(node: Nodes, writeDeleted: (text: string) => string): string {
  const write = (each: Nodes) => writePlain(each, writeDeleted)
  const writeAll = (nodes: readonly Nodes[], separator: string) =>
    nodes.map(write).filter(Boolean).join(separator)
  switch (node.type) {
    case 'definition':
      return ''
    case 'break':
      return '\n'
    case 'math':
    case 'inlineMath':
      return sourceOfFormula(node)
    case 'delete':
      return writeDeleted(writeAll(node.children, ''))
    case 'list':
      return node.children
        .map((item, index) => {
          const mark = node.ordered ? `${numbersOf(node)[index]}. ` : '- '
          const box = typeof item.checked === 'boolean' ? `[${item.checked ? 'x' : ' '}] ` : ''
          const text = writeAll(item.children, item.spread ? '\n\n' : '\n')
          return mark + box + text.replaceAll('\n', `\n${' '.repeat(mark.length)}`)
        })
        .join(node.spread ? '\n\n' : '\n')
    case 'table':
      return writeAll(node.children, '\n')
    case 'tableRow':
      return node.children.map((cell) => write(cell).replaceAll('\n', ' ')).join('\t')
    case 'footnoteReference':
      return `[${node.label ?? node.identifier}]`
    case 'footnoteDefinition':
      return `[${node.label ?? node.identifier}] ${writeAll(node.children, '\n\n')}`
    case 'root':
    case 'blockquote':
      return writeAll(node.children, '\n\n')
    default:
      if ('value' in node) return node.value
      return 'children' in node ? writeAll(node.children, '') : ''
  }
}

/** A single asterisk is one of them at the edge of a word, and not in "5*3" or "*.ts". */
const HALF_MARKS =
  /(?<!\/)\*\*(?!\/)|~~|`|(?<=[\p{L}\p{N}])\*(?=[\s.,;:!?)]|$)|(?<=^|[\s(])\*(?=[\p{L}\p{N}])/gmu

/** Nobody can read the half of a formula; whole ones before it stay. "$5 in C:\temp" is none, nor is code such as "$HOME". */
const HALF_FORMULA =
  /(\$\$[^$]+\$\$)|(?:(?:\$\$|\$(?!\s|\d[\d.,]*\s))[^$`]*\\[a-z][^$`]*|\\\((?:(?!\\\))[^])*|\\\[(?:(?!\\\])[^])*)(?=(?:…|\.{3})$)/gi

/** The beginning of a message on one line, for cards and lists; what holds nothing to read stays as it is written. */
export function previewMarkdown(markdown: string): string {
  const whole = markdown.replace(HALF_FORMULA, '$1')
  const text = markdownToPlainText(whole) || markdown
  const isCut = /…$|^\.{3}|\.{3}$/m.test(markdown)
  // What was cut off had the other half of these marks. Those of paths, such as "src/**", are meant.
  const readable = isCut ? text.replace(HALF_MARKS, '') : text
  // The row of a table whose head isn't there, or whose end.
  const row = isCut ? /^\|(.*?)\|?$/gm : /^\|(.*)\|$/gm
  const withoutRows = readable.replace(row, (_, cells: string) =>
    cells
      .split('|')
      .map((cell) => cell.trim())
      .filter((cell) => !/^:?-*:?…?$/.test(cell))
      .join(' · '),
  )
  // The footnote itself stands elsewhere.
  return withoutRows
    .replace(/(?<=\S)\[\^\d+\]/g, '')
    .replace(/\s+/g, ' ')
    .trim()
}
