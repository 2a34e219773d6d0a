import type { KeyboardShortcutCommand } from '@tiptap/core'
import { joinTextblockBackward, joinTextblockForward } from '@tiptap/pm/commands'
import { Selection, TextSelection } from '@tiptap/pm/state'

/** Who brings two texts together means these alone, and nothing that lies between or around them. */
const joinBlocks =
  (direction: -1 | 1): KeyboardShortcutCommand =>
  ({ editor: { state, commands, view } }) => {
    const { empty, $from } = state.selection
    const { isTextblock, content } = $from.parent
    const isAtEdge = $from.parentOffset === (direction < 0 ? 0 : content.size)
    if (!empty || !isTextblock || !isAtEdge) return false
    const edge = state.doc.resolve(direction < 0 ? $from.before() : $from.after())
    const node = direction < 0 ? edge.nodeBefore : edge.nodeAfter
    // The properties of the note have buttons to delete them.
    if (node?.type.name === 'yamlFrontMatter') {
      if (content.size === 0) commands.joinForward()
      return true
    }
    if (content.size === 0) return false
    if (node?.type.name === 'blockMath')
      return commands.setNodeSelection(direction < 0 ? edge.pos - node.nodeSize : edge.pos)
    // Code has no room for what is drawn in a line.
    const other = node && Selection.findFrom(edge, direction)
    const isCode = !!$from.parent.type.spec.code
    if (other instanceof TextSelection && !!other.$from.parent.type.spec.code !== isCode) {
      const hasOnlyText = [...$from.parent.children, ...other.$from.parent.children].every(
        ({ isText }) => isText,
      )
      if (!hasOnlyText) return commands.setTextSelection(other.from)
    }
    // The framework would part a quote there.
    const isInQuote = edge.parent.type.name === 'blockquote' && node?.isTextblock
    if (direction < 0) return !!isInQuote && joinTextblockBackward(state, view.dispatch)
    // It would select a whole list, which the next press deletes, and take the text below one in as another item.
    return !node?.isTextblock && !node?.isLeaf && joinTextblockForward(state, view.dispatch)
  }

export const joinShortcuts = { Backspace: joinBlocks(-1), Delete: joinBlocks(1) }
