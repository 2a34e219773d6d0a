import { type Editor, Extension, type KeyboardShortcutCommand } from '@tiptap/core'
import { Fragment } from '@tiptap/pm/model'
import { Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { isInTable } from '@tiptap/pm/tables'

const isItem = (name = ''): boolean => name.endsWith('Item')

/** Whoever selects lines down to the beginning of the next one doesn't mean that one. */
export function leaveNextLine({ state: { doc, selection, tr }, view }: Editor): void {
  const { $anchor, $head, $from, $to } = selection
  if (!(selection instanceof TextSelection) || $to.parentOffset > 0 || $from.sameParent($to)) return
  const end = Selection.findFrom(doc.resolve($to.before()), -1, true)
  if (!end || end.to < $from.pos) return
  const [from, to] = $head === $to ? [$anchor, end.$to] : [end.$to, $head]
  view.dispatch(tr.setSelection(TextSelection.between(from, to)))
}

/** An item that has a list or more texts below its first one is made nothing else: that one must leave them behind. */
export function leaveList(editor: Editor): void {
  const isHeld = () => {
    const { $from, $to } = editor.state.selection
    if ($from.depth < 2 || !$from.sameParent($to) || $from.index(-1) > 0) return false
    return isItem($from.node(-1).type.name) && $from.node(-1).childCount > 1
  }
  while (isHeld() && editor.commands.liftListItem(editor.state.selection.$from.node(-1).type));
}

/** The items of a selection one level further out. The framework does it only where both lists are of the same kind. */
function moveOut(editor: Editor): boolean {
  const { selection, tr } = editor.state
  const { $from, $to } = selection
  const items = $from.blockRange($to, ({ firstChild }) => isItem(firstChild?.type.name))
  if (!items) return false
  const { depth, parent: list, startIndex, endIndex } = items
  const outer = $from.node(depth - 1)
  if (!isItem(outer.type.name)) return false
  if (outer.type === list.firstChild!.type) return editor.commands.liftListItem(outer.type)
  const [above, moved, below] = [
    list.children.slice(0, startIndex),
    list.children.slice(startIndex, endIndex),
    list.children.slice(endIndex),
  ]
  const at = $from.index(depth - 1)
  const kept = [
    ...outer.children.slice(0, at),
    ...(above.length > 0 ? [list.copy(Fragment.from(above))] : []),
  ]
  // What stands below them belongs to the last one, as it is further in.
  const rest = [...(below.length > 0 ? [list.type.create(null, below)] : []), ...outer.children.slice(at + 1)]
  const first = outer.copy(Fragment.from(kept))
  const others = moved.map(({ children }, index) =>
    outer.type.create(null, index === moved.length - 1 ? [...children, ...rest] : children),
  )
  const start = $from.before(depth - 1)
  tr.replaceWith(start, start + outer.nodeSize, [first, ...others])
  const shift = start + first.nodeSize - items.start
  const [anchor, head] = [selection.anchor, selection.head].map((place) => tr.doc.resolve(place + shift))
  editor.view.dispatch(tr.setSelection(TextSelection.between(anchor!, head!)).scrollIntoView())
  return true
}

const isAtStart = ({ $from, empty }: Selection): boolean =>
  empty &&
  $from.depth > 2 &&
  $from.parentOffset === 0 &&
  $from.index(-1) === 0 &&
  isItem($from.node(-1).type.name)

/** From an empty line below a quote, formula or the like of an item to the next one. The framework would leave the list. */
function beginItem({ state: { selection, tr }, view }: Editor): true {
  const { $from } = selection
  const end = $from.after(-1)
  tr.insert(end, $from.node(-1).type.createAndFill()!)
  tr.setSelection(TextSelection.create(tr.doc, end + 2)).delete($from.before(), $from.after())
  view.dispatch(tr.scrollIntoView())
  return true
}

const handleEnter: KeyboardShortcutCommand = ({ editor }) => {
  const { selection } = editor.state
  const { $from, $to } = selection
  const item = $from.depth > 1 ? $from.node(-1) : undefined
  if (!isItem(item?.type.name)) return false
  if (isAtStart(selection) && item!.content.size === 2) return moveOut(editor)
  const { type, childCount } = $from.parent
  const isLastLine = $from.parent === item!.lastChild && type.name === 'paragraph' && childCount === 0
  if (selection.empty && isLastLine) return beginItem(editor)
  if ($from.sameParent($to)) return false
  // The framework would begin another paragraph of the first item.
  editor.commands.deleteSelection()
  editor.commands.splitListItem(item!.type)
  return true
}

/** Enter at the end of an item takes those below it along to the next one. This gives them back to the one above. */
function giveBack({ state: { selection, tr } }: Editor): Transaction | undefined {
  const { $from } = selection
  if (!isAtStart(selection) || $from.parent.childCount > 0 || $from.node(-1).childCount === 1)
    return undefined
  const above = $from.index(-2) > 0 ? $from.node(-2).child($from.index(-2) - 1) : undefined
  return above?.childCount === 1 ? tr.join($from.before(-1), 2) : undefined
}

/** The framework may lift an item and at once join it to the list above, when that is of another kind. */
const handleBackspace: KeyboardShortcutCommand = ({ editor }) => {
  const { selection } = editor.state
  if (!isAtStart(selection)) return false
  const lift = () => editor.commands.liftListItem(selection.$from.node(-1).type)
  const joined = giveBack(editor)
  if (joined) {
    editor.view.dispatch(joined.scrollIntoView())
    return true
  }
  return editor.commands.undoInputRule() || moveOut(editor) || lift()
}

/** A text goes into the list above it, but a heading is the beginning of something else. */
const indent: KeyboardShortcutCommand = ({ editor }) => {
  leaveNextLine(editor)
  const joined = giveBack(editor)
  const place = joined?.selection.$from.after()
  const list = place && joined?.doc.nodeAt(place)
  if (joined && list && list.type.name.endsWith('List')) {
    // The first of them, and not one above them all.
    joined.insert(place + 1, list.firstChild!.type.createAndFill()!)
    editor.view.dispatch(joined.setSelection(TextSelection.create(joined.doc, place + 3)).scrollIntoView())
    return true
  }
  return editor.state.selection.$from.parent.type.name === 'heading'
}

/** Once too often would take the outermost items out of their list, and the next time the cursor out of the text. */
const outdent: KeyboardShortcutCommand = ({ editor }) => {
  leaveNextLine(editor)
  const { $from, $to } = editor.state.selection
  if (isInTable(editor.state) || $from.parent.type.spec.code) return false
  return moveOut(editor) || !!$from.blockRange($to, ({ firstChild }) => isItem(firstChild?.type.name))
}

export const ListKeys = Extension.create({
  name: 'listKeys',
  // Before the framework's own.
  priority: 150,
  addKeyboardShortcuts: () => ({
    Enter: handleEnter,
    Backspace: handleBackspace,
    Tab: indent,
    'Shift-Tab': outdent,
  }),
})
