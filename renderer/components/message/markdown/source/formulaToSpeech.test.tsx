import '@renderer/components/kit/testing'

import { expect, it, vi } from 'vitest'

import i18n from '@renderer/i18n'

import { formulaToSpeech } from './formulaToSpeech'

it.each([
  ['A = P\\left(1 + \\frac{r}{n}\\right)^{nt}', 'A = P (1 + r over n) to the power of n t'],
  ['\\pi r^2', 'π r²'],
  ['\\sum_{i=1}^{n} i = \\frac{n(n+1)}{2}', '∑ from i = 1 to n, i = n (n + 1) over 2'],
  ['\\frac{a+b}{\\sqrt{a^2+b^2}}', '(a + b) over √(a² + b²)'],
  ["f'(x_1) = \\lim_{h \\to 0} 90^\\circ", 'f ′ (x 1) = lim h → 0 90°'],
  ['\\ce{2H2O}', '2 H 2 O'],
  [
    '\\frac{1}{2}x, \\frac{1}{2x}, \\sqrt{2x}, \\frac{dy}{dx}',
    '1 over 2 x, 1 over (2 x), √(2 x), d y over d x',
  ],
  ['\\begin{cases} 1 & x > 0 \\\\ 0 & \\text{otherwise} \\end{cases}', '{ 1, x > 0; 0, otherwise'],
  ['\\frac{a', '\\frac{a'],
])('reads %s as one reads it to another', (tex, speech) => {
  expect(formulaToSpeech(tex, i18n.t)).toBe(speech)
})

it('reads each part of a nested formula once', () => {
  const t = vi.fn(i18n.t)
  formulaToSpeech(`${'\\frac{1}{'.repeat(8)}x${'}'.repeat(8)}`, t as unknown as typeof i18n.t)
  expect(t).toHaveBeenCalledTimes(8)
})
