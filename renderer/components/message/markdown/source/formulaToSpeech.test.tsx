import '@renderer/components/kit/testing'

import { expect, it, vi } from 'vitest'

import i18n from '@renderer/i18n'
import japanese from '@renderer/i18n/locales/ja-JP.json'

import { formulaToSpeech } from './formulaToSpeech'

const inWords = (tex: string) =>
  // Shorter to read, and still words of their own.
  formulaToSpeech(tex, i18n.t).replaceAll('open bracket', '<').replaceAll('close bracket', '>')

it.each([
  ['A = P\\left(1 + \\frac{r}{n}\\right)^{nt}', 'A = P < 1 +, r over n > to the power of < n t >'],
  ['\\pi r^2, e^{x}y, e^{xy}', 'π r², e to the power of x, × y, e to the power of < x y >'],
  ['\\sum_{i=1}^{n} i = \\frac{n(n+1)}{2}', '∑ from i = 1 to n, i = n < n + 1 > over 2'],
  ['\\frac{a+b}{\\sqrt{a^2+b^2}}', '< a + b > over √ < a² + b² >'],
  ["f'(x_1) = \\lim_{h \\to 0} 90^\\circ", 'f ′ < x 1 > = lim sub h → 0, 90°'],
  ['\\ce{2H2O}, x_{i+1}, x_i + 1, \\log_2 n', '2 H 2 O, x sub < i + 1 >, x sub i, + 1, log sub 2, n'],
  [
    '\\frac{1}{2}x, \\frac{a}{b}x, \\frac{a}{bx}, \\frac{dy}{dx}',
    '½ x, a over b, × x, a over < b x >, d y over d x',
  ],
  ['n!, |x|, \\bar{x}, \\hat{y}, \\dot{x}', 'n factorial, vertical bar x vertical bar, x bar, y hat, x dot'],
  ['\\begin{cases} 1 & x > 0 \\\\ 0 & \\text{otherwise} \\end{cases}', '{1, x > 0; 0, otherwise}'],
  ['a \\overset{\\hspace{1mm}b}{=} c', 'a = (b) c'],
  ['\\frac{a', '\\frac{a'],
])('reads %s as one reads it to another', (tex, speech) => {
  expect(inWords(tex)).toBe(speech)
})

it('has a factor before a fraction stay outside where the lower half comes first', () => {
  i18n.addResourceBundle('ja-JP', 'translation', japanese)
  expect(formulaToSpeech('c\\frac{a}{b}', i18n.getFixedT('ja-JP'))).toBe('c, × b 分の a')
})

it('reads each part of a nested formula once', () => {
  const t = vi.fn(i18n.t)
  formulaToSpeech(`${'\\frac{1}{'.repeat(8)}x${'}'.repeat(8)}`, t as unknown as typeof i18n.t)
  expect(t.mock.calls.filter(([, values]) => JSON.stringify(values)?.includes('"1"'))).toHaveLength(8)
})
