import { type ChainedCommands, InputRule } from '@tiptap/core'
import { Fragment, type Node, Slice } from '@tiptap/pm/model'
import type { EditorState } from '@tiptap/pm/state'
import { ReplaceAroundStep } from '@tiptap/pm/transform'

/** The list at the beginning of whose item the cursor is. */
function findList({ selection: { $from } }: EditorState): Node | undefined {
  const list = $from.depth > 2 && $from.index(-1) === 0 ? $from.node(-2) : undefined
  return list?.type.name.endsWith('List') ? list : undefined
}

/** Many go on typing the mark of each item, which is there already. */
const typedAgain = new InputRule({
  find: /^(?:(\d+)\.|\[[ x]?\]|[-+*])\s$/i,
  handler({ state, range, match: [mark, number] }) {
    const { $from } = state.selection
    const list = findList(state)
    const isBox = mark.startsWith('[')
    const isEmpty = $from.parent.content.size === range.to - range.from
    const kind = list?.type.name
    const isOwn = number
      ? kind === 'orderedList' && Number(list!.attrs.start) + $from.index(-2) === Number(number)
      : kind === 'taskList' || (kind === 'bulletList' && !isBox)
    if (!isOwn || !(isEmpty || isBox)) return null
    state.tr.delete(range.from, range.to)
    if (isBox) state.tr.setNodeAttribute($from.before(-1), 'checked', /x/i.test(mark))
    return undefined
  },
})

/** Most type "- [ ] ", which is an item of a list already when the box comes. The other items may have none, as in files. */
const typedTask = new InputRule({
  find: /^\[([ x]?)\]\s$/i,
  handler({ state, range, match }) {
    const { tr, schema } = state
    if (findList(state)?.type.name !== 'bulletList') return null
    const { $from } = tr.delete(range.from, range.to).selection
    const [list, at] = [$from.node(-2), $from.index(-2)]
    const [above, below] = [at > 0, at < list.childCount - 1].map((isThere) => (isThere ? [list.copy()] : []))
    const item = schema.nodes.taskItem!.create({ checked: match[1]!.toLowerCase() === 'x' })
    const lists = [...above!, schema.nodes.taskList!.create(null, item), ...below!]
    const [start, end] = [$from.before(-1), $from.after(-1)]
    // The words stay where they are, and the cursor within them.
    tr.step(
      new ReplaceAroundStep(
        start - 1 + above!.length,
        end + 1 - below!.length,
        start + 1,
        end - 1,
        new Slice(Fragment.from(lists), above!.length, below!.length),
        2 + above!.length,
      ),
    )
    return undefined
  },
})

/** A new list within an item is of the kind of the one around it, and becomes what is typed into it. */
const typedKind = (
  find: RegExp,
  name: string,
  toggle: (chain: ChainedCommands) => ChainedCommands,
): InputRule =>
  new InputRule({
    find,
    handler({ state, range, chain }) {
      const list = findList(state)
      const isWithin = state.selection.$from.depth > 4
      if (list?.childCount !== 1 || !isWithin || list.type.name === name) return null
      toggle(chain().deleteRange(range)).run()
      return undefined
    },
  })

export const typedItems = [
  typedAgain,
  typedTask,
  typedKind(/^[-+*]\s$/, 'bulletList', (chain) => chain.toggleBulletList()),
  typedKind(/^1\.\s$/, 'orderedList', (chain) => chain.toggleOrderedList()),
  typedKind(/^\[ ?\]\s$/, 'taskList', (chain) => chain.toggleTaskList()),
]
