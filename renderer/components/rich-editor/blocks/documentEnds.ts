import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { Selection, TextSelection } from '@tiptap/pm/state'

/** The first or last place where somebody can write. None where there is no text, as in a note that only has front matter. */
export function findDocumentEnd(doc: Node, end: 'first' | 'last'): Selection | null {
  const isFirst = end === 'first'
  return Selection.findFrom(doc.resolve(isFirst ? 0 : doc.content.size), isFirst ? 1 : -1, true)
}

const go =
  (end: 'first' | 'last', isExtending = false) =>
  ({ editor }: { editor: Editor }): boolean =>
    editor.commands.command(({ tr }) => {
      const place = findDocumentEnd(tr.doc, end)
      if (!place) return false
      tr.setSelection(isExtending ? TextSelection.between(tr.selection.$anchor, place.$head) : place)
      tr.scrollIntoView()
      return true
    })

/** The browser knows no way past blocks that can't be written in, nor into text that isn't drawn yet. */
export const documentEndShortcuts = {
  'Mod-Home': go('first'),
  'Mod-End': go('last'),
  'Mod-Shift-Home': go('first', true),
  'Mod-Shift-End': go('last', true),
  'Meta-ArrowUp': go('first'),
  'Meta-ArrowDown': go('last'),
  'Meta-Shift-ArrowUp': go('first', true),
  'Meta-Shift-ArrowDown': go('last', true),
}
