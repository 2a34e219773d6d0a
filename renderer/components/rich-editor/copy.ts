import type { Fragment, Node } from '@tiptap/pm/model'
import type { EditorView } from '@tiptap/pm/view'

/** The framework copies only out of a text that can be written in, and the browser takes the colours of the page along. */
export function copyWhatIsRead(view: EditorView, event: ClipboardEvent): boolean {
  const { selection } = view.state
  if (view.editable || selection.empty || !event.clipboardData) return false
  const { dom, text } = view.serializeForClipboard(selection.content())
  event.clipboardData.setData('text/html', dom.innerHTML)
  event.clipboardData.setData('text/plain', text)
  event.preventDefault()
  return true
}

/**
 * The copy for programs without formats: paragraphs stand apart as in a letter, and what belongs together has a line each, with the
 * cells of a table as spreadsheets part them. The words of a single item are no list.
 */
export function toPlainText(copied: Fragment): string {
  const blocks = copied.content.map((block) => linesOf(block).join('\n')).filter(Boolean)
  const text = blocks.join(copied.firstChild?.type.name === 'tableRow' ? '\n' : '\n\n')
  const isList = copied.firstChild?.type.name.endsWith('List')
  return isList && !text.includes('\n') ? text.replace(/^(?:[-☑☐]|\d+\.) /u, '') : text
}

function linesOf(node: Node): string[] {
  if (node.type.name === 'tableRow') {
    return [node.children.map((cell) => lineOf(cell).replaceAll('\n', ' ')).join('\t')]
  }
  if (node.isTextblock || node.isLeaf) return [lineOf(node)]
  return node.children.flatMap((child, at) => {
    const lines = linesOf(child)
    const mark = markOf(child, node, at)
    return lines.map((line, index) => (index ? ' '.repeat(mark.length) : mark) + line)
  })
}

function markOf(item: Node, list: Node, at: number): string {
  if (item.firstChild?.type.name !== 'paragraph') return ''
  if (item.type.name === 'taskItem') return item.attrs.checked === true ? '☑ ' : '☐ '
  if (item.type.name !== 'listItem') return ''
  return list.type.name === 'orderedList' ? `${Number(list.attrs.start) + at}. ` : '- '
}

const lineOf = (node: Node): string =>
  node.isLeaf ? (node.text ?? node.type.spec.toText?.({ node }) ?? '') : node.children.map(lineOf).join('')
