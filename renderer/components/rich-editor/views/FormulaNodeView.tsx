import { Formula } from '../../message/markdown/elements/Formula'
import { editFormula } from '../formulas/requests'
import type { NodeViewProps } from './portals'

export function FormulaNodeView({ node, editor, getPos, element }: NodeViewProps) {
  const edit = () => {
    const position = getPos()
    if (position !== undefined && editor.isEditable) editFormula(editor, position, element)
  }
  const tex = String(node.attrs.latex)
  const isDisplay = node.type.name === 'blockMath' || Boolean(node.attrs.isDisplayed)
  return (
    <button
      type="button"
      aria-label={tex}
      className="note-formula"
      data-display={isDisplay || undefined}
      onClick={edit}
    >
      <Formula tex={tex} isDisplay={isDisplay} />
    </button>
  )
}
