import { formulaRanges } from './dollars.ts'
import { type Formula, isDisplayed, sourceOfFormula } from './formulas.ts'
import { readMathMl } from './mathMl.ts'
import { replaceRanges } from './ranges.ts'
import { writeInSigns } from './writeInSigns.ts'

/** No platform draws formulas. */
export function formulaToText(formula: Formula): string {
  const root = readMathMl(formula.value, isDisplayed(formula))
  return root ? writeInSigns(root) : sourceOfFormula(formula)
}

/** Those within a text that is no Markdown otherwise, such as a cell. */
export const writeFormulas = (text: string): string =>
  replaceRanges(text, formulaRanges(text), (source) => {
    const [mark] = /^\$+/.exec(source)!
    return formulaToText({ type: 'inlineMath', value: source.slice(mark.length, -mark.length) })
  })
