import type { Editor } from '@tiptap/core'
import type { NodeType } from '@tiptap/pm/model'
import { type EditorState, Plugin, PluginKey } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'

const SPEC = { holdsCursor: true }

/** Whether somebody writes in the block that is decorated so. */
export const holdsCursor = (decorations: readonly Decoration[]): boolean =>
  decorations.some(({ spec }) => spec === SPEC)

interface Place {
  /** A note that is only looked at has its cursor at the beginning, where nobody has put it. */
  hasBeenFocused: boolean
  /** Where the code begins in which the cursor is. */
  block?: number
}

/** Marks the code in which the cursor is. */
export function createCursorPlugin(editor: Editor, type: NodeType): Plugin<Place> {
  const key: PluginKey<Place> = new PluginKey('cursorInCode')
  /** What is selected with the pointer would be something else if blocks changed their height meanwhile. */
  let isPressed = false
  const find = ({ selection: { $head } }: EditorState, hasBeenFocused: boolean): Place => ({
    hasBeenFocused,
    block: hasBeenFocused && $head.parent.type === type ? $head.before() : undefined,
  })
  return new Plugin<Place>({
    key,
    state: {
      init: (_, state) => find(state, editor.isFocused),
      apply: (tr, before, _, state) => {
        const hasBeenFocused = before.hasBeenFocused || tr.getMeta('focus') !== undefined
        if (!isPressed) return find(state, hasBeenFocused)
        return { hasBeenFocused, block: before.block && tr.mapping.map(before.block) }
      },
    },
    props: {
      decorations: (state) => {
        const { block } = key.getState(state)!
        const node = block === undefined ? null : state.doc.nodeAt(block)
        if (node?.type !== type || !editor.isEditable) return null
        const mark = Decoration.node(block!, block! + node.nodeSize, { class: 'is-written' }, SPEC)
        return DecorationSet.create(state.doc, [mark])
      },
      handleDOMEvents: {
        pointerdown: (view, { button }) => {
          if (button !== 0) return
          isPressed = true
          const ending = new AbortController()
          const end = () => {
            ending.abort()
            // The click that belongs to it comes first.
            setTimeout(() => {
              isPressed = false
              if (view.isDestroyed) return
              const { hasBeenFocused, block } = key.getState(view.state)!
              if (find(view.state, hasBeenFocused).block !== block) view.dispatch(view.state.tr)
            })
          }
          for (const event of ['pointerup', 'pointercancel'])
            window.addEventListener(event, end, { signal: ending.signal, capture: true })
        },
      },
    },
  })
}
