import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { useCallback, useSyncExternalStore } from 'react'

import { countEquations } from '../../message/markdown/elements/equationNumbers'
import { Formula } from '../../message/markdown/elements/Formula'
import { editFormula } from '../formulas/requests'
import type { NodeViewProps } from './portals'

export function FormulaNodeView({ node, editor, getPos, element }: NodeViewProps) {
  const edit = () => {
    const position = getPos()
    if (position !== undefined && editor.isEditable) editFormula(editor, position, element)
  }
  const tex = String(node.attrs.latex)
  const isDisplay = isDisplayed(node)
  const firstNumber = useFirstNumber(editor, isDisplay && countEquations(tex) > 0, getPos)
  return (
    <button
      type="button"
      aria-label={tex}
      className="note-formula"
      data-display={isDisplay || undefined}
      onClick={edit}
    >
      <Formula tex={tex} isDisplay={isDisplay} firstNumber={firstNumber} />
    </button>
  )
}

const isDisplayed = (node: Node): boolean =>
  node.type.name === 'blockMath' || Boolean(node.attrs['isDisplayed'])

/** Equations are counted through the whole note, also while others are written above. */
function useFirstNumber(editor: Editor, hasNumbers: boolean, getPos: () => number | undefined): number {
  const subscribe = useCallback(
    (listener: () => void) => {
      if (!hasNumbers) return () => {}
      editor.on('transaction', listener)
      return () => void editor.off('transaction', listener)
    },
    [editor, hasNumbers],
  )
  return useSyncExternalStore(subscribe, () => {
    let number = 1
    const position = hasNumbers ? getPos() : 0
    editor.state.doc.nodesBetween(0, position ?? 0, (node) => {
      if (isDisplayed(node)) number += countEquations(String(node.attrs['latex']))
    })
    return number
  })
}
