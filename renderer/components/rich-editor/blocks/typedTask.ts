import { InputRule } from '@tiptap/core'

/** Most type "- [ ] ", which is an item of a list already when the box comes; the framework knows it at the start of a text alone. */
export const typedTask = new InputRule({
  find: /^\[([ x]?)\]\s$/i,
  handler: ({ state: { selection }, range, match, chain }) => {
    const { $from } = selection
    if ($from.depth < 2 || $from.node(-2).type.name !== 'bulletList' || $from.index(-1) > 0) return null
    const checked = match[1]!.toLowerCase() === 'x'
    chain().deleteRange(range).toggleTaskList().updateAttributes('taskItem', { checked }).run()
    return undefined
  },
})
