import type { RawCommands } from '@tiptap/core'
import { TextSelection } from '@tiptap/pm/state'

declare module '@tiptap/core' {
  interface Commands<ReturnType> {
    insertParagraphAfter: {
      /** An empty one behind the block of the cursor, to go on there. */
      insertParagraphAfter: () => ReturnType
    }
  }
}

export const insertParagraphAfter: RawCommands['insertParagraphAfter'] =
  () =>
  ({ tr, dispatch, view, state }) => {
    const { paragraph } = state.schema.nodes
    if (!paragraph) return false
    if (!dispatch) return true
    const { $from } = tr.selection
    // Behind a block of text; in a list or quote at its end.
    const position = $from.parent.isTextblock ? $from.after() : $from.end()
    tr.insert(position, paragraph.create())
    tr.setSelection(TextSelection.near(tr.doc.resolve(position + 1))).scrollIntoView()
    view.focus()
    return true
  }
