import { Selection, TextSelection, type Transaction } from '@tiptap/pm/state'

/** What is written next follows a picture or formula, which would be replaced if it stayed selected. */
export function goOnBehind(tr: Transaction, end: number): Transaction {
  const next = Selection.findFrom(tr.doc.resolve(end), 1, true)
  if (!next) tr.insert(end, tr.doc.type.schema.nodes.paragraph!.create())
  return tr.setSelection(next ?? TextSelection.create(tr.doc, end + 1)).scrollIntoView()
}
