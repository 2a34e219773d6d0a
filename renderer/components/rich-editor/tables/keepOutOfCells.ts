import { type AnyExtension, InputRule } from '@tiptap/core'
import { isInTable } from '@tiptap/pm/tables'

/** Markdown has lines of text alone in its tables, so "- " begins no list there. */
export const outsideCells = (rules: readonly InputRule[]): InputRule[] =>
  rules.map(
    ({ find, undoable, handler }) =>
      new InputRule({
        find,
        undoable,
        handler: (props) => (isInTable(props.state) ? null : handler(props)),
      }),
  )

const BLOCKS = new Set([
  'heading',
  'bulletList',
  'orderedList',
  'taskList',
  'taskItem',
  'blockquote',
  'horizontalRule',
  'blockMath',
])

/** Neither what is typed nor the keys for it make one of these blocks in a table. */
export function keepOutOfCells(extension: AnyExtension): AnyExtension {
  if (extension.name === 'starterKit') {
    return extension.extend({
      addExtensions() {
        return (this.parent?.() ?? []).map(keepOutOfCells)
      },
    })
  }
  if (!BLOCKS.has(extension.name)) return extension
  return extension.extend({
    addInputRules() {
      return outsideCells(this.parent?.() ?? [])
    },
    addKeyboardShortcuts() {
      const keys = Object.entries(this.parent?.() ?? {})
      return Object.fromEntries(
        keys.map(([key, run]) => [key, (props) => !isInTable(props.editor.state) && run(props)]),
      )
    },
  })
}
