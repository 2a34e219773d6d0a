import 'katex/dist/katex.min.css'
import './typesetFormula.css'
import 'katex/contrib/mhchem'

import katex from 'katex'
import { use, useMemo, useState } from 'react'

import { IsStreamingContext } from '../context'
import { copySelection } from '../../selection/selectionHtml'
import { findFormulas } from './formulaSources'
import { numberEquations } from './equationNumbers'
import { type FormulaProps, FormulaSource } from './Formula'

// Lists of messages copy themselves.
document.addEventListener('copy', (event) => {
  const selection = getSelection()
  if (selection?.rangeCount && findFormulas(selection.getRangeAt(0)).length > 0) copySelection(event)
})

/** What a formula says can neither link nor load. */
const OPTIONS = {
  strict: 'ignore',
  trust: false,
  // Without limits a formula could cover the window or never end.
  maxSize: 50,
  maxExpand: 1000,
} as const

/** Shorter ones fit into any window. */
const LONG = 40

export default function TypesetFormula({ tex, isDisplay = false, firstNumber = 1 }: FormulaProps) {
  const markup = useMemo(() => typeset(tex, isDisplay), [tex, isDisplay])
  // While a formula is being written, it is wrong most of the time; the last one that made sense stays meanwhile.
  const [sound, setSound] = useState(markup)
  if (markup && markup !== sound) setSound(markup)
  const shown = markup ?? (use(IsStreamingContext) ? sound : undefined)
  if (!shown) return <FormulaSource tex={tex} isDisplay={isDisplay} />
  return (
    <span
      className="formula"
      data-display={isDisplay || undefined}
      data-long={(!isDisplay && tex.length > LONG) || undefined}
      tabIndex={isDisplay ? 0 : undefined} // A long one scrolls, by keyboard too.
      dangerouslySetInnerHTML={{ __html: numberEquations(shown, firstNumber) }}
    />
  )
}

function typeset(tex: string, displayMode: boolean): string | undefined {
  try {
    const markup = katex.renderToString(tex, { ...OPTIONS, displayMode })
    // Orca stops at this element, and is silent about all that is in it.
    return markup.replace('<semantics>', '<semantics role="none">')
  } catch (error) {
    // Not a formula, one that is not known, or one with more brackets in each other than can be read.
    if (error instanceof katex.ParseError || error instanceof RangeError) return undefined
    throw error
  }
}
