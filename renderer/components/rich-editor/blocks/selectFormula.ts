import type { KeyboardShortcutCommand } from '@tiptap/core'

/** Who brings a paragraph up to the one above doesn't mean the formula between them: it is selected first. */
const selectFormula =
  (direction: -1 | 1): KeyboardShortcutCommand =>
  ({ editor }) => {
    const { doc, selection } = editor.state
    const { empty, $from } = selection
    const { isTextblock, content } = $from.parent
    const isAtEdge = $from.parentOffset === (direction < 0 ? 0 : content.size)
    if (!empty || !isTextblock || content.size === 0 || !isAtEdge) return false
    const edge = doc.resolve(direction < 0 ? $from.before() : $from.after())
    const node = direction < 0 ? edge.nodeBefore : edge.nodeAfter
    if (node?.type.name !== 'blockMath') return false
    return editor.commands.setNodeSelection(direction < 0 ? edge.pos - node.nodeSize : edge.pos)
  }

export const selectFormulaShortcuts = { Backspace: selectFormula(-1), Delete: selectFormula(1) }
