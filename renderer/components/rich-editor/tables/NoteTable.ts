import type { NodeViewRenderer } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'

import { MarkdownTable } from '../nodes/MarkdownTable'
import { createCellSelectionDecorationSet } from './cellSelection'
import { type TableAction, TableView } from './TableView'

const CELL_MIN_WIDTH = 80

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
      return [...(this.parent?.() ?? []), decorations]
    },
  }).configure({ resizable: true, allowTableNodeSelection: true, cellMinWidth: CELL_MIN_WIDTH })
