import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { NodeSelection } from '@tiptap/pm/state'

import { goOnBehind } from '../blocks/goOnBehind'
import { leaveSelection } from '../blocks/leaveSelection'
import { followPosition } from '../followPosition'
import { type Anchor, anchorOf, anchorOfSelection } from '../views/anchor'

export interface MathDialogRequest {
  /** "" for a new formula. */
  defaultValue: string
  position?: Anchor
  /** Done: the text goes on. */
  onSubmit: (formula: string) => void
  /** While it is written. */
  onFormulaChange: (formula: string) => void
  /** The person has gone on elsewhere, and what is pressed there keeps the focus. */
  onLeave: () => void
}

const openMathDialog = (detail: MathDialogRequest): void =>
  void window.dispatchEvent(new CustomEvent('openMathDialog', { detail }))

/** For a formula that was clicked. */
export function editFormula(editor: Editor, position: number, element: Element): void {
  const place = followPosition(editor, position)
  openMathDialog({
    defaultValue: String(editor.state.doc.nodeAt(position)?.attrs.latex ?? ''),
    position: anchorOf(element),
    onFormulaChange: (latex) => setFormula(editor, place.position, latex),
    onSubmit: () => {
      place.stop()
      leaveFormula(editor, place.position)
    },
    onLeave: () => {
      place.stop()
      dropEmpty(editor, place.position)
    },
  })
}

/** For one that arrow keys have reached. */
export function editSelectedFormula({ editor }: { editor: Editor }): boolean {
  const { selection } = editor.state
  const element = editor.view.nodeDOM(selection.from)
  if (!(selection instanceof NodeSelection) || !isFormula(editor, selection.from)) return false
  if (element instanceof Element) editFormula(editor, selection.from, element)
  return true
}

const isFormula = ({ state }: Editor, position: number): boolean =>
  /^(?:block|inline)Math$/.test(state.doc.nodeAt(position)?.type.name ?? '')

function setFormula(editor: Editor, position: number, latex: string): void {
  if (!isFormula(editor, position)) return
  editor.view.dispatch(editor.state.tr.setNodeAttribute(position, 'latex', withoutEnds(latex)))
}

/** With a blank beside it a dollar is just a dollar when the note is opened again. "\ " is a sign of its own. */
const withoutEnds = (latex: string): string => latex.replaceAll(/^\s+|(?<!\\)\s+$/g, '')

function leaveFormula(editor: Editor, position: number, isNew = false): void {
  if (isFormula(editor, position)) editor.view.dispatch(goOnBehind(editor.state.tr, position + 1, isNew))
  dropEmpty(editor, position)
  editor.view.focus()
}

/** Whoever has taken all of a formula away would find two dollars in its place. */
function dropEmpty(editor: Editor, position: number): void {
  const { doc, tr } = editor.state
  if (isFormula(editor, position) && !doc.nodeAt(position)!.attrs.latex)
    editor.view.dispatch(tr.delete(position, position + 1))
}

export function insertBlockFormula(editor: Editor): void {
  const chain = editor.chain().focus().command(leaveSelection)
  chain.insertContent({ type: 'mathPlaceholder' }).scrollIntoView().run()
  const placeholder = findBefore(editor, 'mathPlaceholder')
  if (placeholder === undefined) return
  const element = editor.view.nodeDOM(placeholder) as HTMLElement
  fillMathPlaceholder(editor, placeholder, anchorOf(element))
}

export function insertInlineFormula(editor: Editor): void {
  const { from, to } = editor.state.selection
  write(editor, anchorOfSelection(editor), from, (formula) => {
    editor.view.dispatch(editor.state.tr.replaceWith(from, to, formula('inlineMath')))
    return from
  })
}

/** The formula takes the place of the placeholder, which goes when there is none. */
export function fillMathPlaceholder(editor: Editor, position: number, anchor: Anchor): void {
  const isInline = editor.state.doc.nodeAt(position)?.attrs.mathType === 'inline'
  const isThere = (place: number) => editor.state.doc.nodeAt(place)?.type.name === 'mathPlaceholder'
  write(
    editor,
    anchor,
    position,
    (formula, place) => {
      const { tr, schema } = editor.state
      const node = isInline
        ? schema.nodes.paragraph!.create(null, formula('inlineMath'))
        : formula('blockMath')
      editor.view.dispatch(isThere(place) ? tr.replaceWith(place, place + 1, node) : tr.insert(place, node))
      return isInline ? place + 1 : place
    },
    (place) => {
      if (isThere(place)) editor.view.dispatch(editor.state.tr.delete(place, place + 1))
    },
  )
}

/** A formula appears as soon as something is written, and follows what is written. */
function write(
  editor: Editor,
  anchor: Anchor,
  position: number,
  insert: (formula: (type: string) => Node, place: number) => number,
  giveUp?: (place: number) => void,
): void {
  const place = followPosition(editor, position)
  let isWritten = false
  const end = () => {
    if (!isWritten) giveUp?.(place.position)
    place.stop()
  }
  openMathDialog({
    defaultValue: '',
    position: anchor,
    onFormulaChange: (latex) => {
      if (isWritten) return setFormula(editor, place.position, latex)
      if (!latex.trim()) return
      isWritten = true
      const attributes = { latex: withoutEnds(latex) }
      place.position = insert((type) => editor.schema.nodes[type]!.create(attributes), place.position)
    },
    onSubmit: () => {
      end()
      leaveFormula(editor, place.position, true)
    },
    onLeave: () => {
      end()
      dropEmpty(editor, place.position)
    },
  })
}

/** The node that was just inserted; the cursor may stand behind it or in the paragraph that follows. */
export function findBefore({ state }: Editor, type: string): number | undefined {
  let found: number | undefined
  const { from, to } = state.selection
  state.doc.nodesBetween(
    Math.max(0, from - 3),
    Math.min(state.doc.content.size, to + 1),
    (node, position) => {
      if (node.type.name === type) found = position
    },
  )
  return found
}
