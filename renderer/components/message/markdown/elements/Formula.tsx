import { lazy, Suspense } from 'react'

// Formulas are rare and their typesetting is heavy.
const TypesetFormula = lazy(() => import('./TypesetFormula'))

export interface FormulaProps {
  tex: string
  /** In the middle of a line of its own. */
  isDisplay?: boolean
  /** Of its first equation, as many before it have one. */
  firstNumber?: number
}

export const Formula = (props: FormulaProps) => (
  <Suspense fallback={<FormulaSource {...props} />}>
    <TypesetFormula {...props} />
  </Suspense>
)

export const FormulaSource = ({ tex, isDisplay }: FormulaProps) => (
  <code className="formula-source" data-display={isDisplay || undefined}>
    {tex}
  </code>
)
