import { type Formula, isDisplayed, sourceOfFormula } from '@shared/markdown/formulas'
import { writeInSigns } from '@shared/markdown/writeInSigns'

import { readFormula } from './readFormula'

/** For texts that go where nothing draws formulas. */
export function formulaToSigns(formula: Formula): string {
  const parts = readFormula(formula.value, isDisplayed(formula))
  return parts ? writeInSigns(parts) : sourceOfFormula(formula)
}
