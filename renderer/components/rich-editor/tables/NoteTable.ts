import type { NodeViewRenderer } from '@tiptap/core'
import { type EditorState, Plugin, type Transaction } from '@tiptap/pm/state'

import { MarkdownTable } from '../nodes/MarkdownTable'
import { createCellSelectionDecorationSet } from './cellSelection'
import { type TableAction, TableView } from './TableView'

const CELL_MIN_WIDTH = 64

export const createNoteTable = (onAction: (action: TableAction) => void) =>
  MarkdownTable.extend({
    addNodeView:
      (): NodeViewRenderer =>
      ({ node, view }) =>
        new TableView(node, CELL_MIN_WIDTH, view, onAction),
    addProseMirrorPlugins() {
      const decorations = new Plugin({
        props: { decorations: ({ doc, selection }) => createCellSelectionDecorationSet(doc, selection) },
      })
      return [...(this.parent?.() ?? []), decorations, new Plugin({ appendTransaction: alignRow })]
    },
  }).configure({ resizable: true, allowTableNodeSelection: true, cellMinWidth: CELL_MIN_WIDTH })

/** The cells of a new row stand as those above them, which is how the file has them anyway. */
function alignRow(
  _: readonly Transaction[],
  before: EditorState,
  { doc, selection: { $from }, tr }: EditorState,
): Transaction | null {
  const depth = doc === before.doc ? 0 : $from.depth - 2
  if (depth < 2 || $from.node(depth).type.name !== 'tableRow') return null
  const first = $from.node(depth - 1).firstChild!
  $from.node(depth).forEach(({ attrs }, offset, index) => {
    const align: unknown = first.maybeChild(index)?.attrs['align'] ?? null
    if (attrs['align'] !== align) tr.setNodeAttribute($from.start(depth) + offset, 'align', align)
  })
  return tr.docChanged ? tr : null
}
