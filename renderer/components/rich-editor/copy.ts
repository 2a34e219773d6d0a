import { DOMSerializer, Fragment, type Node, type ResolvedPos, type Schema, Slice } from '@tiptap/pm/model'
import type { EditorView } from '@tiptap/pm/view'

import { writeDrawnFormulas } from '../message/markdown/elements/formulaSources'
import { keepDigits } from '../message/selection/keepDigits'
import { keepFirstItem } from '../message/selection/keepFirstItem'
import { sayDirections } from '../message/selection/sayDirections'
import { OWN_COPY } from '../message/selection/selectionHtml'
import { signOf, writeTicks } from '../message/selection/writeTicks'

/** Writes what is copied from a note, so that `pasteInto` knows it again. */
export class CopySerializer extends DOMSerializer {
  constructor(schema: Schema) {
    super(DOMSerializer.nodesFromSchema(schema), DOMSerializer.marksFromSchema(schema))
  }

  override serializeFragment(...[fragment, options, target]: Parameters<DOMSerializer['serializeFragment']>) {
    const copy = super.serializeFragment(fragment, options, target)
    if (!target) {
      sayDirections(copy)
      // A spreadsheet would take the number of a footnote for a digit of the sum before it.
      for (const number of (copy as DocumentFragment).querySelectorAll('sup[data-source]'))
        number.textContent = `[${number.textContent}]`
      writeDrawnFormulas(copy as DocumentFragment)
      keepDigits(copy)
      writeTicks(copy as DocumentFragment)
      copy.firstElementChild?.setAttribute(OWN_COPY, '')
      keepFirstItem(copy as DocumentFragment)
    }
    return copy
  }
}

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

/** Copied alone, the third step would be the first. Points within one step are copied without the step, of which there are no words. */
export function keepNumbers({ content, openStart, openEnd }: Slice, $from: ResolvedPos): Slice {
  const renumber = (nodes: Fragment, depth: number): Fragment => {
    const first = nodes.firstChild
    if (!first || depth > openStart) return nodes
    const isNumbered = first.type.name === 'orderedList'
    const start = isNumbered && Number(first.attrs.start) + $from.index(depth)
    const attrs = isNumbered ? { ...first.attrs, start } : first.attrs
    return nodes.replaceChild(0, first.type.create(attrs, renumber(first.content, depth + 1), first.marks))
  }
  return leaveStep(new Slice(renumber(content, 1), openStart, openEnd))
}

function leaveStep(copied: Slice): Slice {
  const { content, openStart, openEnd } = copied
  const list = content.firstChild
  const isWithin = content.childCount === 1 && list?.childCount === 1 && beginsWithin(list)
  return isWithin ? leaveStep(new Slice(list.firstChild!.content, openStart - 2, openEnd - 2)) : copied
}

/** Whether its first item was copied without its own words, from a list or quote within it on. */
export const beginsWithin = (list: Node): boolean =>
  isList(list) && (list.firstChild?.firstChild?.type.name ?? 'paragraph') !== 'paragraph'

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
  if (item.type.name === 'taskItem') return signOf(item.attrs.checked === true)
  if (item.type.name !== 'listItem') return ''
  return list.type.name === 'orderedList' ? `${Number(list.attrs.start) + at}. ` : '- '
}

const lineOf = (node: Node): string =>
  node.isLeaf ? (node.text ?? node.type.spec.toText?.({ node }) ?? '') : node.children.map(lineOf).join('')

export const isList = (node?: Node | null): node is Node => !!node?.type.name.endsWith('List')
