import 'katex/dist/katex.min.css'
import './typesetFormula.css'

import { typeset } from '@shared/markdown/typeset'
import { use, useMemo, useState } from 'react'

import { IsStreamingContext } from '../context'
import { numberEquations } from './equationNumbers'
import { type FormulaProps, FormulaSource } from './Formula'

/** Shorter ones fit into any window. */
const LONG = 40

export default function TypesetFormula({ tex, isDisplay = false, firstNumber = 1 }: FormulaProps) {
  const markup = useMemo(() => draw(tex, isDisplay), [tex, isDisplay])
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

// Orca stops at this element, and is silent about all that is in it.
const draw = (tex: string, displayMode: boolean): string | undefined =>
  typeset(tex, { displayMode })?.replace('<semantics>', '<semantics role="none">')
