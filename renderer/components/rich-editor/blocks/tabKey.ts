import { Extension } from '@tiptap/core'
import { Plugin } from '@tiptap/pm/state'

/**
 * Tab stays in the text where it has nothing to do, as at the beginning of a paragraph: else the next words would be lost, and
 * a blank would tick some task. After Escape it leads out, as from source text.
 */
export const TabKey = Extension.create({
  name: 'tabKey',
  // Lists, tables, code and menus come first.
  priority: 1,
  addProseMirrorPlugins() {
    let isLeaving = false
    const handleKeyDown = (_: unknown, event: KeyboardEvent): boolean => {
      const { key, target } = event
      const isPlain = !event.shiftKey && !event.ctrlKey && !event.altKey && !event.metaKey
      const isInText = !(target instanceof HTMLInputElement)
      const isKept = key === 'Tab' && isPlain && isInText && !isLeaving
      isLeaving = key === 'Escape'
      return isKept
    }
    return [new Plugin({ props: { handleKeyDown } })]
  },
})
