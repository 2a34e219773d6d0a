import { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { EditorState, Selection, TextSelection } from '@tiptap/pm/state'

import type { TextPlace } from '@renderer/components/kit'
import { openEditor } from '@renderer/components/kit/editor/openEditor'

import { clickAbove } from './blocks/clickAbove'
import { findDocumentEnd } from './blocks/documentEnds'
import { followSelection } from './blocks/followSelection'
import { registerBuiltInCommands } from './commands/builtInCommands'
import { NoteText } from './document/noteText'
import { createRichEditorExtensions, type EditorSurroundings } from './extensions'
import { RemoteImages } from './images/remoteImages'
import { copyWhatIsRead, toPlainText } from './copy'
import { dropInto, pasteInto } from './paste'

registerBuiltInCommands()

/** Those that are shown, and the last ones that were. */
const editors = new Set<NoteEditor>()
const KEPT_CLOSED = 5

/** Who has looked at another note meanwhile can still take back what they did in this one. */
export function openNote(text: string, notePath?: string): NoteEditor {
  const last = [...editors].findLast(
    ({ element, surroundings }) => !element.isConnected && surroundings.notePath === notePath,
  )
  if (!notePath || last?.getMarkdown() !== text) return new NoteEditor(text, notePath)
  editors.delete(last) // It can be shown in one place.
  return last
}

/**
 * The editor of one note. It lives outside of the component that shows it, so that a hidden page keeps its text, cursor and
 * undo. What is in it can be read at any time, also when it is closed.
 */
export class NoteEditor {
  readonly element = document.createElement('div')
  readonly #show = openEditor(this.element, () => this.#close())
  readonly surroundings: EditorSurroundings
  readonly tiptap: Editor
  readonly #remoteImages = new RemoteImages()
  #onChange?: () => void
  #onOpenLink?: (href: string) => void
  #text: NoteText | undefined
  #lastDoc: Node | undefined
  readonly #listeners = new Set<() => void>()

  /** Pictures beside the note are looked for at once. */
  constructor(text: string, notePath?: string) {
    this.surroundings = { codeTheme: 'one-light', onTableAction: () => {}, notePath }
    this.element.className = 'note-text'
    this.tiptap = new Editor({
      element: this.element,
      extensions: createRichEditorExtensions(this.surroundings, this.#remoteImages),
      textDirection: 'auto',
      injectCSS: false,
      // It looks at each letter for nodes that are gone, and nobody asks for them.
      enableCoreExtensions: { delete: false },
      // What is pasted has been read already, and "Array.map" in code is no address.
      enablePasteRules: false,
      editorProps: {
        attributes: () => ({ 'aria-label': this.surroundings.label ?? '', 'data-select-all': '' }),
        clipboardTextSerializer: ({ content }) => toPlainText(content),
        handlePaste: (_, event, copied) => pasteInto(this.tiptap, event, copied),
        handleDrop: (_, event, __, isMoved) => !isMoved && dropInto(this.tiptap, event),
        // The framework would select the whole paragraph, which the next letter replaces.
        handleClick: (view, position, event) =>
          event.ctrlKey || event.metaKey || clickAbove(view, position, event),
        handleDOMEvents: { click: (_, event) => this.#followLink(event), copy: copyWhatIsRead },
        handleKeyDown: (_, event) => this.#followLinkByKey(event),
      },
      // The framework takes its selection for the browser's already, which is lost while something else has the focus.
      onFocus: ({ editor }) => editor.view.focus(),
      // Whoever has the focus: a formula is written in a dialog.
      onUpdate: () => this.#onChange?.(),
      onTransaction: () => this.#listeners.forEach((listener) => listener()),
    })
    // React would go through all the text at each of its changes, to remember a selection that the editor keeps itself.
    Object.defineProperty(this.tiptap.view.dom, 'contentEditable', { value: 'inherit' })
    this.setText(text)
  }

  show(host: HTMLElement): void {
    editors.add(this)
    this.#show(host)
  }

  /** Begins anew with another text, at the place of the old one; undo doesn't lead back, and nobody is told. */
  setText = (text: string): void => {
    const { view, schema } = this.tiptap
    const isFirst = !this.#text
    this.#text = new NoteText(text, schema)
    const { doc } = this.#text
    this.#remoteImages.noteRead(doc)
    // A selected block, which the browser would take, is replaced by the first letter.
    const first = findDocumentEnd(doc, 'first') ?? undefined
    const selection = isFirst || !first ? first : followSelection(view.state, doc)
    view.updateState(EditorState.create({ doc, selection, plugins: view.state.plugins }))
    this.#listeners.forEach((listener) => listener())
  }

  /** Who hears of what the user has changed, and opens links. */
  reportTo(onChange: () => void, onOpenLink: (href: string) => void): void {
    this.#onChange = onChange
    this.#onOpenLink = onOpenLink
  }

  /** Hears of each change of the text and the selection; gives back what ends this. */
  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  surround(surroundings: Partial<EditorSurroundings>): void {
    Object.assign(this.surroundings, surroundings)
  }

  /** The note as Markdown, also when the editor is closed. What was not touched stands there as it was read. */
  getMarkdown = (): string => this.#text!.write(this.#lastDoc ?? this.tiptap.state.doc)

  /** Where the person is, by the lines of the Markdown. */
  getPlace(container: Element): TextPlace {
    const { view, state } = this.tiptap
    const place = this.#findFirstInSight(container) ?? state.selection.head
    const top = view.coordsAtPos(place).top - container.getBoundingClientRect().top
    return { line: this.#text!.lineAt(state.doc, place), top }
  }

  /** Who has scrolled away from the cursor writes where they read, behind the first paragraph in sight. */
  writeInSight(container: Element): void {
    const { view, state } = this.tiptap
    const first = this.#findFirstInSight(container)
    if (first !== undefined) {
      const place = state.doc.resolve(first)
      // Drawn formulas and lines between paragraphs have no text of their own.
      const text = Selection.findFrom(place, 1, true) ?? Selection.findFrom(place, -1, true)
      if (text) view.dispatch(state.tr.setSelection(TextSelection.create(state.doc, text.$head.end())))
    }
    view.focus()
  }

  /** Undefined while the cursor is in sight. */
  #findFirstInSight(container: Element): number | undefined {
    const { view, state } = this.tiptap
    const frame = container.getBoundingClientRect()
    const cursor = view.coordsAtPos(state.selection.head)
    if (cursor.top < frame.bottom && cursor.bottom > frame.top) return undefined
    return view.posAtCoords({ left: frame.left + container.clientWidth / 2, top: frame.top + 1 })?.pos
  }

  /** Puts the cursor at the end of a line of the Markdown, as it was read. */
  selectLine(line: number): void {
    const { view, state } = this.tiptap
    const place = state.doc.resolve(Math.min(this.#text!.placeOf(line), state.doc.content.size))
    view.dispatch(state.tr.setSelection(Selection.near(place, -1)))
  }

  /** A link is text to write in, so it takes Ctrl or Cmd to follow it. */
  #followLink(event: MouseEvent): boolean {
    const href = event.target instanceof Element && event.target.closest('a')?.getAttribute('href')
    if (!href) return false
    event.preventDefault() // The window itself would go there.
    if (!(event.ctrlKey || event.metaKey || !this.tiptap.isEditable)) return false
    this.#onOpenLink?.(href)
    return true
  }

  /** Ctrl+Enter or Cmd+Enter follows the link in which the cursor stands. */
  #followLinkByKey({ key, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent): boolean {
    if (key !== 'Enter' || !(ctrlKey || metaKey) || shiftKey || altKey) return false
    const { href } = this.tiptap.getAttributes('enhancedLink') as { href?: string }
    if (!href) return false
    this.#onOpenLink?.(href)
    return true
  }

  #close(): void {
    editors.delete(this)
    editors.add(this) // Behind those that were closed before.
    const closed = [...editors].filter(({ element }) => !element.isConnected)
    for (const editor of closed.slice(0, -KEPT_CLOSED)) editor.destroy()
  }

  destroy(): void {
    editors.delete(this)
    this.#lastDoc = this.tiptap.state.doc
    this.tiptap.destroy()
  }
}
