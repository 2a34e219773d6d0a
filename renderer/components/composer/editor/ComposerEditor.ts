import { isRecord } from '@shared/utils/isRecord'
import { Editor, type JSONContent, Node as TiptapNode, type NodeViewRenderer } from '@tiptap/core'
import { Document } from '@tiptap/extension-document'
import { Paragraph } from '@tiptap/extension-paragraph'
import { Text } from '@tiptap/extension-text'
import { UndoRedo } from '@tiptap/extensions'
import { splitBlock } from '@tiptap/pm/commands'
import { closeHistory } from '@tiptap/pm/history'
import { type Node, Slice } from '@tiptap/pm/model'
import { EditorState, NodeSelection, Selection, TextSelection, type Transaction } from '@tiptap/pm/state'

import { openEditor } from '@renderer/components/kit/editor/openEditor'
import { UndoSteps } from '@renderer/components/kit/editor/UndoSteps'

import {
  type ComposerNode,
  createComposerContent,
  createComposerTokenNode,
  createTextContent,
  serializeComposerDocument,
} from '../document/composerDocument'
import {
  COMPOSER_TOKEN_NODE_NAME,
  type ComposerToken,
  normalizeComposerTokenAttrs,
} from '../document/composerToken'
import { type ComposerDraft, joinDrafts } from '../document/draft'
import { readPromptVariableToken } from '../document/promptVariables'
import { COMPOSER_INPUT_MAX_LENGTH, isComposerDraftTokenKind } from '../tokenPolicy'
import { offsetAt, positionAt, toParagraphs } from './positions'

/** A token that stands in the field, and the element that is kept for its view. */
export interface ComposerChip {
  key: number
  element: HTMLElement
  token: ComposerToken
  isSelected: boolean
}

/** What the component around the field does with its events; true when the field has no business with them any more. */
interface ComposerEditorHandlers {
  onKeyDown?: (event: KeyboardEvent) => boolean
  onPaste?: (event: ClipboardEvent) => boolean
  onCopy?: (event: ClipboardEvent) => boolean
  /** Text from elsewhere; the cursor is where it was dropped. */
  onDropText?: (text: string) => void
}

/** Why the text has changed. */
type ComposerChangeCause = 'user-input' | 'state-sync'
interface ComposerInput {
  isComposing: boolean
  cause: ComposerChangeCause
}

const EMPTY: ComposerDraft = { text: '', tokens: [] }
const BLANK: ComposerNode = { type: 'text', text: ' ' }

/**
 * A field for text with chips. It lives outside of the components that show it, so that a hidden page keeps its text, cursor
 * and undo, and so that a key press draws nothing but its letter: components read what they show with `useComposer`.
 * Offsets count the characters of the draft's text.
 */
export class ComposerEditor {
  readonly element = document.createElement('div')
  readonly show = openEditor(this.element, () => this.tiptap.destroy())
  readonly tiptap: Editor

  #handlers: ComposerEditorHandlers = {}
  #chips: readonly ComposerChip[] = []
  #chipCount = 0
  #tokens: readonly ComposerToken[] = []
  #read: { doc: Node; draft: ComposerDraft } | undefined
  #lent: { borrower: object; own: ComposerDraft; unchanged: Node | undefined } | undefined
  readonly #awaited = new Set<string>()
  readonly #settled = new Map<string, Partial<ComposerToken> | undefined>()
  readonly #listeners = new Set<(input: ComposerInput) => void>()
  readonly #chipListeners = new Set<() => void>()

  constructor(draft: ComposerDraft = EMPTY) {
    const token = TiptapNode.create({
      name: COMPOSER_TOKEN_NODE_NAME,
      group: 'inline',
      inline: true,
      atom: true,
      // Foreign pages could bring tokens if there were a way to read them from HTML.
      renderHTML: ({ node }) => ['span', (node.attrs as ComposerToken).label],
      addAttributes: () =>
        Object.fromEntries(
          ['id', 'kind', 'label', 'icon', 'description', 'promptText', 'payload'].map((name) => [
            name,
            { default: undefined, rendered: false },
          ]),
        ),
      addNodeView: () => this.#createChipView,
    })
    this.tiptap = new Editor({
      element: this.element,
      extensions: [Document, Paragraph, Text, token, UndoRedo, UndoSteps],
      content: { type: 'doc', content: toParagraphs(contentOf(draft)) } as JSONContent,
      textDirection: 'auto',
      injectCSS: false,
      coreExtensionOptions: { clipboardTextSerializer: { blockSeparator: '\n' } },
      editorProps: {
        attributes: { 'aria-multiline': 'true', 'data-ui': 'chat.composer' },
        handleKeyDown: (_view, event) => {
          if (this.pressKey(event)) return true
          return event.key === 'Enter' && this.breakLine()
        },
        handleDrop: (view, event, _slice, isMoved) => {
          const text = event.dataTransfer?.getData('text/plain')
          if (isMoved || !text) return false
          const place = view.posAtCoords({ left: event.clientX, top: event.clientY })
          const { doc, tr } = view.state
          if (place) view.dispatch(tr.setSelection(Selection.near(doc.resolve(place.pos))))
          this.#handlers.onDropText?.(text)
          return true
        },
        handleTextInput: (_view, from, _to, text) =>
          this.#completeVariable(from, text) || this.#cutToRoom(text),
        handleDOMEvents: {
          // A picture of a page comes with its address; the picture is for those who take files.
          drop: (_view, event) => event.dataTransfer?.types.includes('Files') ?? false,
          // Before the editor makes a document of a text that may be very long. While a word is being composed, the
          // browser alone can put anything in.
          paste: (view, event) => !view.composing && (this.#handlers.onPaste?.(event) ?? false),
          copy: (_view, event) => this.#handlers.onCopy?.(event) ?? false,
          cut: (_view, event) => {
            if (!this.#handlers.onCopy?.(event)) return false
            this.#change((tr) => tr.deleteSelection())
            return true
          },
        },
      },
      onUpdate: () => {
        this.#applySettled()
        this.#tell('user-input')
      },
    })
    this.#tokens = this.#readTokens()
    // A draft goes on where it ends.
    const { state, view } = this.tiptap
    view.dispatch(state.tr.setSelection(Selection.atEnd(state.doc)))
  }

  /** Hands its keys and the clipboard to the component that shows it; gives back what ends this. */
  connect(handlers: ComposerEditorHandlers): () => void {
    this.#handlers = handlers
    return () => void (this.#handlers = {})
  }

  /** For the fields within chips; true when the key has been used. */
  pressKey = (event: KeyboardEvent): boolean => this.#handlers.onKeyDown?.(event) ?? false

  // ---- what stands in it --------------------------------------------------------------------------------------

  /** The same until it changes. */
  get draft(): ComposerDraft {
    const { doc } = this.tiptap.state
    if (this.#read?.doc !== doc) {
      this.#read = { doc, draft: serializeComposerDocument(doc.toJSON() as ComposerNode) }
    }
    return this.#read.draft
  }

  /** The same while only the text around them changes. */
  get tokens(): readonly ComposerToken[] {
    return this.#tokens
  }

  getSelectedDraft(): ComposerDraft {
    const { content } = this.tiptap.state.selection.content()
    // Null when nothing is selected.
    const nodes = (content.toJSON() ?? []) as ComposerNode[]
    return serializeComposerDocument({ type: 'doc', content: nodes })
  }

  get chips(): readonly ComposerChip[] {
    return this.#chips
  }

  /** A token isn't ready yet. */
  get isWaiting(): boolean {
    return this.#awaited.size > 0 && this.#tokens.some(this.isAwaited)
  }

  isAwaited = ({ id }: ComposerToken): boolean => this.#awaited.has(id)

  get isEmpty(): boolean {
    const { doc } = this.tiptap.state
    return doc.childCount === 1 && doc.firstChild!.childCount === 0
  }

  get isComposing(): boolean {
    return this.tiptap.view.composing
  }

  getText = (): string => this.draft.text

  getCursorOffset = (): number => offsetAt(this.tiptap.state.doc, this.tiptap.state.selection.head)

  /** How much may still be written in place of what is selected. */
  getRoom(): number {
    const { doc, selection } = this.tiptap.state
    const selected = offsetAt(doc, selection.to) - offsetAt(doc, selection.from)
    return COMPOSER_INPUT_MAX_LENGTH - this.draft.text.length + selected
  }

  // ---- changing it --------------------------------------------------------------------------------------------

  /** Begins anew with another draft; undo doesn't lead back. */
  setDraft = (draft: ComposerDraft): void => {
    const { view } = this.tiptap
    const doc = this.#toDocument(draft)
    const state = EditorState.create({ doc, plugins: view.state.plugins })
    view.updateState(state.apply(state.tr.setSelection(Selection.atEnd(doc))))
    this.#tell('state-sync')
  }

  #toDocument = (draft: ComposerDraft): Node =>
    this.tiptap.schema.nodeFromJSON({ type: 'doc', content: toParagraphs(contentOf(draft)) })

  /** The same, also while it waits behind a borrowed text. */
  setOwnDraft = (draft: ComposerDraft): void => {
    if (this.#lent) this.#lent.own = draft
    else this.setDraft(draft)
  }

  /** It is on its way. What waits behind a borrowed text is there again. */
  clear = (): void => (this.#lent ? this.takeBack() : this.setDraft(EMPTY))

  /**
   * Shows something else for a while, such as a sent message that is edited. What was written waits, whoever borrows the
   * field next.
   */
  lend = (borrower: object, draft: ComposerDraft, { isChanged = false } = {}): void => {
    const own = this.#lent?.own ?? this.draft
    this.#lent = { borrower, own, unchanged: isChanged ? undefined : this.#toDocument(draft) }
    this.setDraft(draft)
  }

  /** Shows what was written before. */
  takeBack = (): void => {
    const own = this.#lent?.own
    this.#lent = undefined
    if (own) this.setDraft(own)
  }

  /** What the user has made of a borrowed text is their own from now on, behind what they had written before. */
  keepLent = (): void => {
    const draft = this.keptDraft
    this.#lent = undefined
    this.setDraft(draft)
  }

  get borrower(): object | undefined {
    return this.#lent?.borrower
  }

  /** The user has written in a borrowed text, and not taken it back. */
  get isLentChanged(): boolean {
    const { doc } = this.tiptap.state
    return this.#lent !== undefined && !this.#lent.unchanged?.eq(doc)
  }

  /** It may wait behind a borrowed text. */
  get ownDraft(): ComposerDraft {
    return this.#lent?.own ?? this.draft
  }

  /** What must not be lost: the text that waits, and what the user has made of a borrowed one. */
  get keptDraft(): ComposerDraft {
    if (!this.#lent) return this.draft
    const { own } = this.#lent
    return this.isLentChanged ? joinDrafts(own, this.draft) : own
  }

  /** At the cursor; one undo takes it back. */
  insertText = (text: string): void => this.insertContent(createTextContent(text.slice(0, this.getRoom())))

  /** At the cursor, apart from the word before it and with a blank behind it to go on. */
  insertToken = (token: ComposerToken): void => this.insertTokens([token])

  insertTokens = (tokens: readonly ComposerToken[]): void => {
    this.#insertApart(tokens.flatMap((token) => [createComposerTokenNode(token), BLANK]))
  }

  #insertApart(content: ComposerNode[]): void {
    const before = this.tiptap.state.selection.$to.nodeBefore?.text
    this.insertContent(before && /\S$/.test(before) ? [BLANK, ...content] : content)
  }

  /** Waits for the rest of a token; until then nothing can be sent. Without an answer the token goes again. */
  settleToken = (id: string, rest: Promise<Partial<ComposerToken> | undefined>): void => {
    this.#awaited.add(id)
    this.#settled.delete(id)
    void rest.then((change) => {
      this.#awaited.delete(id)
      this.#settled.set(id, change)
      this.#applySettled()
      this.#tell('state-sync')
    })
  }

  /** At the cursor. What is selected stays and stands before it: whoever adds something doesn't mean to lose it. */
  insertContent = (content: ComposerNode[]): void => {
    const { state, view } = this.tiptap
    if (!state.selection.empty) {
      const end = Selection.near(state.doc.resolve(state.selection.to), -1)
      view.dispatch(state.tr.setSelection(end))
    }
    this.replaceSelection(content)
  }

  /** Inline nodes, such as a pasted text with its tokens, in the place of what is selected. */
  replaceSelection = (content: ComposerNode[]): void => {
    if (content.length === 0) return this.#change((tr) => tr.deleteSelection())
    const { schema } = this.tiptap
    const lines = schema.nodeFromJSON({ type: 'doc', content: toParagraphs(content) })
    this.#change((tr) => tr.replaceSelection(new Slice(lines.content, 1, 1)).scrollIntoView())
  }

  /** A text that is meant to be filled in: its first blank gets the cursor. */
  insertTemplate = (content: ComposerNode[]): void => {
    const { view } = this.tiptap
    const { to: from } = view.state.selection
    this.#insertApart(content)
    if (!content.some(({ attrs }) => (attrs as ComposerToken | undefined)?.kind === 'promptVariable')) return
    // Its field is drawn first.
    setTimeout(() => {
      const { doc, tr } = view.state
      view.dispatch(tr.setSelection(Selection.near(doc.resolve(Math.min(from, doc.content.size)))))
      this.focusVariable(1)
    })
  }

  deleteTriggerRange = ({ from, to }: { from: number; to: number }): void => {
    const { doc } = this.tiptap.state
    const start = positionAt(doc, Math.max(0, Math.min(from, to)))
    const end = positionAt(doc, Math.max(from, to))
    if (end > start) this.#change((tr) => tr.delete(start, end))
    this.focus()
  }

  removeTokens = (shouldRemove: (token: ComposerToken) => boolean): void => {
    const found = this.#findTokens().filter(({ token }) => shouldRemove(token))
    if (found.length === 0) return
    const { doc } = this.tiptap.state
    this.#change((tr) =>
      found.reduceRight((to, { position }) => {
        // With the blank that was put behind it.
        const isBlank = doc.resolve(position + 1).nodeAfter?.text?.startsWith(' ')
        return to.delete(position, position + (isBlank ? 2 : 1))
      }, tr),
    )
  }

  /** Nothing happens when it is gone. It is no step for undo. */
  updateToken = (id: string, change: Partial<ComposerToken>): void => {
    const { state, view } = this.tiptap
    const { tr } = state
    for (const { position, token } of this.#findTokens()) {
      if (token.id === id) tr.setNodeMarkup(position, null, { ...token, ...change })
    }
    if (tr.docChanged) view.dispatch(tr.setMeta('addToHistory', false))
  }

  breakLine = (): boolean => {
    if (this.getRoom() < 1) return true
    return splitBlock(this.tiptap.state, (tr) => this.tiptap.view.dispatch(tr.scrollIntoView()))
  }

  // ---- the cursor -----------------------------------------------------------------------------------------------

  /** At once: a frame later the first letter of a quick writer would be lost. */
  focus = (): void => {
    const { state, view } = this.tiptap
    view.focus()
    if (!this.isEmpty) view.dispatch(state.tr.scrollIntoView())
  }

  /** When a list has closed. Who did that by pressing another field writes there. */
  focusAgain = (): void => {
    const { activeElement } = document
    if (!activeElement?.matches('input') || activeElement.closest('[role=dialog]')) this.focus()
  }

  focusEnd = (): void => {
    const { state, view } = this.tiptap
    view.dispatch(state.tr.setSelection(Selection.atEnd(state.doc)).scrollIntoView())
    view.focus()
  }

  /** The next blank of a text that is to be filled, and after the last the first. False when there is none. */
  focusVariable = (direction: -1 | 1): boolean => {
    const fields = [...this.element.querySelectorAll<HTMLInputElement>('[data-prompt-variable]')]
    const { state, view } = this.tiptap
    const current = fields.indexOf(document.activeElement as HTMLInputElement)
    const isBehindCursor = (field: HTMLInputElement) => view.posAtDOM(field, 0) >= state.selection.head
    const behind = fields.findIndex(isBehindCursor)
    const first = behind < 0 ? fields.length : behind
    const next = current >= 0 ? current + direction : direction > 0 ? first : first - 1
    const field = fields[(next + fields.length) % fields.length]
    field?.focus()
    return field !== undefined
  }

  /** The next blank behind the current one that nobody has filled yet. False when there is none. */
  focusEmptyVariable = (): boolean => {
    const fields = [...this.element.querySelectorAll<HTMLInputElement>('[data-prompt-variable]')]
    const current = fields.indexOf(document.activeElement as HTMLInputElement)
    const field = fields.slice(current + 1).find(({ value }) => value === '')
    field?.focus()
    return field !== undefined
  }

  // ---- for components -------------------------------------------------------------------------------------------

  /** Hears of each change of the text; gives back what ends it. */
  subscribeInput = (listener: (input: ComposerInput) => void): (() => void) => {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  subscribeChips = (listener: () => void): (() => void) => {
    this.#chipListeners.add(listener)
    return () => void this.#chipListeners.delete(listener)
  }

  // ---- within ---------------------------------------------------------------------------------------------------

  /** One step for undo, whatever was typed just before and after it. */
  #change(change: (tr: Transaction) => Transaction): void {
    const { view } = this.tiptap
    view.dispatch(change(closeHistory(view.state.tr)))
    view.dispatch(closeHistory(view.state.tr))
  }

  /** The bracket that ends a blank makes it one. */
  #completeVariable(end: number, text: string): boolean {
    const { doc, schema, selection } = this.tiptap.state
    const { $from, empty } = selection
    if (text !== '}' || !empty) return false
    const before = doc.textBetween($from.start(), end, undefined, '\uFFFC')
    const start = before.lastIndexOf('${')
    const token = start < 0 ? undefined : readPromptVariableToken(`${before.slice(start)}}`)
    if (!token) return false
    const node = schema.nodeFromJSON(createComposerTokenNode(token))
    this.#change((tr) => tr.replaceWith($from.start() + start, end, node))
    return true
  }

  #cutToRoom(text: string): boolean {
    const room = this.getRoom()
    if (text.length <= room) return false
    if (room > 0) this.replaceSelection(createTextContent(text.slice(0, room)))
    return true
  }

  /** Also to tokens that undo has brought back meanwhile. */
  #applySettled(): void {
    if (this.#settled.size === 0) return
    for (const { token } of this.#findTokens()) {
      const change = this.#settled.get(token.id)
      if (!change) {
        if (this.#settled.has(token.id)) this.removeTokens(({ id }) => id === token.id)
      } else if (
        !isCopyFromMessage(token, change) &&
        (token.payload !== change.payload || token.promptText !== change.promptText)
      ) {
        this.updateToken(token.id, change)
      }
    }
  }

  #findTokens(): { position: number; token: ComposerToken }[] {
    const found: { position: number; token: ComposerToken }[] = []
    this.tiptap.state.doc.descendants((node, position) => {
      if (node.type.name === COMPOSER_TOKEN_NODE_NAME) found.push({ position, token: readToken(node) })
    })
    return found
  }

  #readTokens(): readonly ComposerToken[] {
    const tokens = this.#findTokens().map(({ token }) => token)
    const isSame =
      tokens.length === this.#tokens.length && tokens.every((token, i) => token === this.#tokens[i])
    return isSame ? this.#tokens : tokens
  }

  #tell(cause: ComposerChangeCause): void {
    this.#tokens = this.#readTokens()
    const input = { isComposing: this.isComposing, cause }
    for (const listener of this.#listeners) listener(input)
  }

  #showChips(chips: readonly ComposerChip[]): void {
    this.#chips = chips
    // The framework draws just now; the page must not draw in between.
    queueMicrotask(() => this.#chipListeners.forEach((listener) => listener()))
  }

  readonly #createChipView: NodeViewRenderer = ({ node, getPos }) => {
    const key = this.#chipCount++
    const element = document.createElement('span')
    // A name with Latin letters doesn't turn a Hebrew line around.
    element.dir = 'auto'
    const change = (part: Partial<ComposerChip>) =>
      this.#showChips(this.#chips.map((chip) => (chip.key === key ? { ...chip, ...part } : chip)))
    this.#showChips([...this.#chips, { key, element, token: readToken(node), isSelected: false }])
    positions.set(element, getPos)
    return {
      dom: element,
      update: (next) => {
        if (next.type !== node.type) return false
        change({ token: readToken(next) })
        return true
      },
      selectNode: () => change({ isSelected: true }),
      deselectNode: () => change({ isSelected: false }),
      destroy: () => this.#showChips(this.#chips.filter((chip) => chip.key !== key)),
      // A field within a chip has its keys for itself.
      stopEvent: ({ target }) => (target as Element).closest('input, button') !== null,
      ignoreMutation: () => true,
    }
  }

  removeChip = ({ element }: ComposerChip): void => {
    const position = positions.get(element)?.()
    if (position !== undefined) this.#change((tr) => tr.delete(position, position + 1))
    this.focus()
  }

  replaceChip = ({ element }: ComposerChip, content: ComposerNode[]): void => {
    const position = positions.get(element)?.()
    if (position === undefined) return
    const { state, view } = this.tiptap
    view.dispatch(state.tr.setSelection(NodeSelection.create(state.doc, position)))
    this.replaceSelection(content)
    this.focus()
  }

  /** Puts the cursor before or behind the chip. */
  leaveChip = ({ element }: ComposerChip, direction: -1 | 1): void => {
    const position = positions.get(element)?.()
    if (position === undefined) return
    const { state, view } = this.tiptap
    const place = direction < 0 ? position : position + 1
    view.dispatch(state.tr.setSelection(TextSelection.create(state.doc, place)))
    view.focus()
  }
}

const positions = new WeakMap<HTMLElement, () => number | undefined>()

/** It has kept its id, but its file is that of the message; the one that the draft had is gone. */
const isCopyFromMessage = (token: ComposerToken, settled: Partial<ComposerToken>): boolean => {
  const path = pathOf(token)
  return path !== undefined && path !== pathOf(settled)
}
const pathOf = ({ payload }: Partial<ComposerToken>): unknown =>
  isRecord(payload) ? payload['path'] : undefined

const contentOf = ({ text, tokens }: ComposerDraft): ComposerNode[] =>
  createComposerContent(text, tokens, isComposerDraftTokenKind).content![0]!.content ?? []

/** Nodes that didn't change keep their token. */
const tokens = new WeakMap<object, ComposerToken>()
function readToken({ attrs }: Node): ComposerToken {
  let token = tokens.get(attrs)
  if (!token) tokens.set(attrs, (token = normalizeComposerTokenAttrs(attrs)))
  return token
}
