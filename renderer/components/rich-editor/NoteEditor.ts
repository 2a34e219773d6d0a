import { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { EditorState } from '@tiptap/pm/state'

import { NoteText } from './document/noteText'
import { noteNodes } from './nodes'

/**
 * The editor of one note. It lives outside of the component that shows it, so that a hidden page keeps its text, cursor and
 * undo. What is in it can be read at any time, also when it is closed.
 */
export class NoteEditor {
  readonly element = document.createElement('div')
  readonly tiptap = new Editor({
    element: this.element,
    extensions: noteNodes,
    textDirection: 'auto',
    injectCSS: false,
    onUpdate: () => this.#onChange?.(),
  })
  #onChange?: () => void
  #text!: NoteText
  #lastDoc: Node | undefined
  #wasShown = false

  constructor(text: string) {
    destroyAbandoned()
    open.add(this)
    this.setText(text)
  }

  /** Begins anew with another text; undo doesn't lead back, and nobody is told. */
  setText = (text: string): void => {
    const { view, schema } = this.tiptap
    this.#text = new NoteText(text, schema)
    view.updateState(EditorState.create({ doc: this.#text.doc, plugins: view.state.plugins }))
  }

  /** Who hears of what the user has changed. */
  reportTo(onChange: () => void): void {
    this.#onChange = onChange
  }

  /** The note as Markdown, also when the editor is closed. What was not touched stands there as it was read. */
  getMarkdown = (): string => this.#text.write(this.#lastDoc ?? this.tiptap.state.doc)

  destroy(): void {
    this.#lastDoc = this.tiptap.state.doc
    this.tiptap.destroy()
  }

  show(host: HTMLElement): void {
    host.append(this.element)
    this.#wasShown = true
  }

  get isAbandoned(): boolean {
    return this.#wasShown && !this.element.isConnected
  }
}

/** A page that is closed while it is hidden says nothing any more, so the next editor clears up behind it. */
const open = new Set<NoteEditor>()
function destroyAbandoned(): void {
  for (const editor of open) {
    if (!editor.isAbandoned) continue
    open.delete(editor)
    editor.destroy()
  }
}
