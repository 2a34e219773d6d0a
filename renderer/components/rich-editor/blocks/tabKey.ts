import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

/**
 * Tab makes room within a line, as people do who write sums below each other. Where it has nothing to do, as at the beginning of
 * a paragraph, it stays in the text: else the next words would be lost, and a blank would tick some task. After Escape it leads
 * out, as from source text.
 */
export const TabKey = Extension.create({
  name: 'tabKey',
  // Lists, tables, code and menus come first.
  priority: 1,
  addProseMirrorPlugins() {
    let isLeaving = false
    const handleKeyDown = ({ state, dispatch }: EditorView, event: KeyboardEvent): boolean => {
      const { key, target } = event
      const isPlain = !event.shiftKey && !event.ctrlKey && !event.altKey && !event.metaKey
      const isInText = !(target instanceof HTMLInputElement)
      const isKept = key === 'Tab' && isPlain && isInText && !isLeaving
      isLeaving = key === 'Escape'
      const { $from, empty } = state.selection
      const isWithinLine = empty && $from.depth === 1 && $from.parentOffset > 0
      if (isKept && isWithinLine) dispatch(state.tr.insertText('\t').scrollIntoView())
      return isKept
    }
    return [new Plugin({ props: { handleKeyDown } })]
  },
})
