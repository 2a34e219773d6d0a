import { expect, it } from 'vitest'

import { writeFigures } from './formulas.ts'

it.each([
  ['\\pm 5\\%', '±5%'],
  ['25^\\circ\\text{C}', '25°C'],
  ['-8{,}5', '-8,5'],
  ['2 \\times 3 = -6', '2 × 3 = -6'],
  ['\\rightarrow', '→'],
  ['12~\\text{W}', '12 W'],
  // These have to be drawn.
  ['x \\to 0', undefined],
  ['10^3', undefined],
  ['\\mathrm{H_2O}', undefined],
  ['\\frac12', undefined],
])('writes %j as %j', (tex, text) => {
  expect(writeFigures(tex)).toBe(text)
})
