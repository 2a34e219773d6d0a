import { InputRule } from '@tiptap/core'

import { outsideCells } from '../tables/keepOutOfCells'

/** Chinese input methods write "》" for ">" and "【】" for "[]". Alone at the beginning of a line they mean nothing else. */
export const typedWideMarks = outsideCells([
  new InputRule({
    find: /^[》＞]\s$/,
    handler: ({ range, chain }) => void chain().deleteRange(range).setBlockquote().run(),
  }),
  new InputRule({
    find: /^【([ x]?)】\s$/i,
    handler({ range, match, chain }) {
      const checked = match[1]!.toLowerCase() === 'x'
      chain().deleteRange(range).toggleTaskList().updateAttributes('taskItem', { checked }).run()
    },
  }),
])
