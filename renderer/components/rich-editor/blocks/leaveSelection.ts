import type { Command } from '@tiptap/core'
import { NodeSelection, Selection, TextSelection } from '@tiptap/pm/state'

/** What is put into the note stands behind what is selected, and doesn't replace it. */
export const leaveSelection: Command = ({ tr, state }) => {
  const { selection } = tr
  if (selection.empty) return true
  const { to } = selection
  if (selection instanceof NodeSelection && selection.node.isBlock) {
    tr.insert(to, state.schema.nodes.paragraph!.create())
    tr.setSelection(TextSelection.create(tr.doc, to + 1))
  } else tr.setSelection(Selection.near(tr.doc.resolve(to), -1))
  return true
}
