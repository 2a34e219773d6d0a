import { NodeSelection, Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

/**
 * What is written next follows a picture or formula, which would be replaced if it stayed selected. Behind a new block
 * it stands on a line of its own, and never in the heading or item that happens to come next.
 */
export function goOnBehind(tr: Transaction, end: number, isNew = false): Transaction {
  const { parent, nodeAfter } = tr.doc.resolve(end)
  const hasLine = parent.isTextblock || (nodeAfter?.isTextblock && nodeAfter.childCount === 0)
  const next = isNew && !hasLine ? null : Selection.findFrom(tr.doc.resolve(end), 1, true)
  if (!next) tr.insert(end, tr.doc.type.schema.nodes.paragraph!.create())
  return tr.setSelection(next ?? TextSelection.create(tr.doc, end + 1)).scrollIntoView()
}

/** A picture, formula or table is selected by arrow keys too, so only deleting takes it away. */
export function leaveNode({ state: { selection, tr }, dispatch }: EditorView): void {
  if (selection instanceof NodeSelection) dispatch(goOnBehind(tr, selection.to, selection.node.isBlock))
}
