import { type Editor, Extension } from '@tiptap/core'
import { PluginKey } from '@tiptap/pm/state'
import { isInTable } from '@tiptap/pm/tables'
import { exitSuggestion, findSuggestionMatch, Suggestion, type SuggestionProps } from '@tiptap/suggestion'

import { fitsCells } from '../toolbar/formattingState'
import { type EditorCommand, filterCommands } from './commandRegistry'

const key = new PluginKey('commandSuggestion')

/** The menu behind "/" while it is open. */
export interface OpenCommandMenu {
  commands: readonly EditorCommand[]
  active: number
  choose: (command: EditorCommand) => void
  /** Where the cursor is now. */
  getAnchor: () => DOMRect
}

class CommandMenuStore {
  open: OpenCommandMenu | undefined
  readonly #listeners = new Set<() => void>()

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  set = (open: OpenCommandMenu | undefined): void => {
    this.open = open
    queueMicrotask(() => this.#listeners.forEach((listener) => listener()))
  }

  move = (active: number): void => {
    if (this.open) this.set({ ...this.open, active })
  }
}

declare module '@tiptap/core' {
  interface Storage {
    commandMenu: { store: CommandMenuStore }
  }
}

/** Undo is no thing to insert. */
const isOffered = ({ toolbarGroup }: EditorCommand): boolean => toolbarGroup !== 'history'

export const CommandMenu = Extension.create({
  name: 'commandMenu',
  addStorage: () => ({ store: new CommandMenuStore() }),
  addProseMirrorPlugins() {
    const { editor } = this
    const { store } = editor.storage.commandMenu
    const close = () => {
      store.set(undefined)
      exitSuggestion(editor.view, key)
    }
    const show = ({ items, command }: SuggestionProps<EditorCommand, EditorCommand>, active = 0) =>
      store.set({
        commands: items,
        active: Math.min(active, Math.max(0, items.length - 1)),
        choose: command,
        getAnchor: () => getSelectionRect(editor),
      })
    return [
      Suggestion<EditorCommand, EditorCommand>({
        editor,
        pluginKey: key,
        char: '/',
        // Input methods write it as wide as their letters.
        findSuggestionMatch: (trigger) =>
          findSuggestionMatch(trigger) ?? findSuggestionMatch({ ...trigger, char: '／' }),
        allowSpaces: false,
        items: ({ query }) => {
          const commands = filterCommands({ query }).filter(isOffered)
          return isInTable(editor.state) ? commands.filter(({ id }) => fitsCells(id)) : commands
        },
        allow: ({ state, range }) => {
          const { parent } = state.doc.resolve(range.from)
          return (
            !parent.type.spec.code && !state.selection.$from.marks().some(({ type }) => type.name === 'code')
          )
        },
        // Not for a "/" that was there already or came by pasting.
        shouldShow: ({ transaction }) =>
          store.open !== undefined || (transaction.docChanged && !transaction.getMeta('uiEvent')),
        command: ({ range, props: command }) => {
          editor.chain().focus().deleteRange(range).run()
          command.handler(editor)
        },
        render: () => ({
          onStart: (props) => show(props),
          onUpdate: (props) => show(props),
          onExit: () => store.set(undefined),
          onKeyDown: ({ event }) => {
            const { open } = store
            if (!open || event.isComposing) return false
            const { commands, active, choose } = open
            if (event.key === 'Escape') {
              close()
              return true
            }
            if (event.key === 'Enter' && event.shiftKey) {
              close()
              editor.commands.setHardBreak()
              return true
            }
            if (commands.length === 0) return false
            const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
            if (step) store.move((active + step + commands.length) % commands.length)
            else if (event.key === 'Enter' || event.key === 'Tab') choose(commands[active]!)
            else return false
            return true
          },
        }),
      }),
    ]
  },
  onBlur() {
    const { store } = this.editor.storage.commandMenu
    if (!store.open) return
    store.set(undefined)
    exitSuggestion(this.editor.view, key)
  },
})

function getSelectionRect({ view, state }: Editor): DOMRect {
  const { from, to } = state.selection
  const [start, end] = [view.coordsAtPos(from), view.coordsAtPos(to)]
  const top = Math.min(start.top, end.top)
  return new DOMRect(
    start.left,
    top,
    Math.max(0, end.right - start.left),
    Math.max(start.bottom, end.bottom) - top,
  )
}
