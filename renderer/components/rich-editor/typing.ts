import { Extension } from '@tiptap/core'
import { type EditorState, Plugin, TextSelection } from '@tiptap/pm/state'
import { Decoration, DecorationSet, type EditorView } from '@tiptap/pm/view'

import { leaveNode } from './blocks/goOnBehind'

/** What keys and input methods write. `isLeftToBrowser` is asked at each letter. */
export const createTyping = (isLeftToBrowser: () => boolean) =>
  Extension.create({
    name: 'typing',
    addProseMirrorPlugins: () => [
      new Plugin({
        props: {
          decorations: drawAroundCursor,
          handleKeyDown: (view, event) => {
            // Page up leads the browser's cursor out of a note that begins with a dividing line.
            if (!view.dom.contains(getSelection()!.anchorNode)) view.focus()
            return startsComposition(event) && makeRoom(view)
          },
          handleKeyPress: (view, { key, charCode }) => {
            leaveNode(view)
            // Enter has a name, and some keys write more than the one unit of text that `charCode` holds.
            const unit = String.fromCharCode(charCode)
            if (key === unit) return !isLeftToBrowser() && typeLetter(view, key)
            return key.startsWith(unit) && makeRoom(view)
          },
          handleDOMEvents: {
            beforeinput: (view, { inputType }) => inputType === 'insertText' && makeRoom(view),
            paste: endComposition,
          },
        },
      }),
    ],
  })

/**
 * The browser draws new blocks, and those that come into sight, with the next frame only. Until then it can't tell where in
 * them the cursor is, and mixes up what it writes there.
 */
function drawAroundCursor({ doc, selection: { $head } }: EditorState): DecorationSet {
  if ($head.depth === 0) return DecorationSet.empty
  return DecorationSet.create(doc, [
    Decoration.node($head.before(1), $head.after(1), { class: 'has-cursor' }),
  ])
}

/**
 * Letters go straight into the text. Otherwise the browser writes them, and the editor has to find out what it did: in a long
 * note that takes a good part of a frame. What comes in other ways, as from the keyboards of many languages, is left to it,
 * and so is everything while it checks the spelling: it only does where it has written itself.
 */
function typeLetter(view: EditorView, letter: string): boolean {
  const { selection } = view.state
  if (view.composing || !(selection instanceof TextSelection) || !isCursorKnown(view)) return false
  const write = () => view.state.tr.insertText(letter).scrollIntoView()
  const { from, to } = selection
  if (!view.someProp('handleTextInput', (handle) => handle(view, from, to, letter, write)))
    view.dispatch(write())
  return true
}

/** The keys that have signs on them, but for the one that turns Japanese on and off. */
const SIGNS = /^(?:Key|Digit|Bracket|Comma|Equal|Intl|Minus|Period|Quote|Semicolon|Slash)/

const startsComposition = ({ keyCode, code, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean =>
  keyCode === 229 && SIGNS.test(code) && !ctrlKey && !altKey && !metaKey

/**
 * The browser writes text of several letters, and that of input methods. It loses it where several blocks or cells are
 * selected, so these make room for a cursor first.
 */
function makeRoom(view: EditorView): false {
  leaveNode(view)
  const { selection, tr } = view.state
  const isWithinText = selection instanceof TextSelection && selection.$from.sameParent(selection.$to)
  if (isWithinText || !isCursorKnown(view)) return false
  // A letter finds its place, and its look, by itself.
  const { from } = tr.insertText('x').selection
  const letter = tr.doc.resolve(from).nodeBefore
  if (letter?.isText) view.dispatch(tr.delete(from - 1, from).ensureMarks(letter.marks))
  return false
}

/** What is pasted into a composition would be written by the browser, as HTML. */
function endComposition(view: EditorView): false {
  if (view.composing) {
    view.dom.blur()
    view.focus()
  }
  return false
}

/** After an arrow key the browser may be ahead: the editor doesn't look at the cursor when a key went through an input method. */
function isCursorKnown(view: EditorView): boolean {
  const { anchor, head } = view.state.selection
  const { anchorNode, anchorOffset, focusNode, focusOffset } = getSelection()!
  const isAt = (position: number, node: Node | null, offset: number) =>
    !!node && view.dom.contains(node) && view.posAtDOM(node, offset) === position
  return isAt(head, focusNode, focusOffset) && isAt(anchor, anchorNode, anchorOffset)
}
