import { TextSelection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

/** Who clicks between a text and the formula or line below it goes on with the text, and not with the next one behind it. */
export function clickAbove(
  { dom, state: { doc, tr }, dispatch }: EditorView,
  at: number,
  event: Event,
): boolean {
  const { nodeBefore, nodeAfter } = doc.resolve(at)
  if (event.target !== dom || !nodeBefore?.isTextblock || !nodeAfter?.isAtom) return false
  dispatch(tr.setSelection(TextSelection.create(doc, at - 1)))
  return true
}
