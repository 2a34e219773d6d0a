import { ACCENTS } from './mathElements.ts'
import { toSmallSigns } from './smallSigns.ts'
import { HOLD, type Piece, type Voice, writeFormula } from './writeFormula.ts'

/** Few people read LaTeX: "v = Δx/Δt", "E = ½mv²" in letters and signs, for places that draw no formulas. */
export const writeInSigns = (formula: Element): string =>
  writeFormula(formula, SIGNS)
    .replaceAll(/[^\S\n\u2003]+/g, ' ')
    .replaceAll(/^ | $/gm, '')
    .trim()

const SIGNS: Voice = {
  gap: '',
  times: '·',
  quotient: (numerator, denominator) => `${numerator}/${denominator}`,
  root: (radicand, degree) => ({
    text: (ROOTS.get(degree?.text) ?? `${writeBeside('', 'sup', degree!).text}√`) + radicand,
    hold: HOLD.power,
    open: radicand.endsWith(')') ? undefined : 'quotient',
  }),
  index: (base, index) => writeBeside(base, 'sub', index),
  power: (base, exponent) => writeBeside(base, 'sup', exponent),
  limits: (sign, from, to) =>
    sign + (from ? writeBeside('', 'sub', from).text : '') + (to ? writeBeside('', 'sup', to).text : ''),
  accent({ text, hold }, accent, isBelow) {
    // A whole answer may be underlined.
    if (isBelow && text.length > 1) return text
    // Few fonts have the bar of a whole word, which Word takes for a letter, too.
    const mark = isBelow ? '\u0332' : accent === 'ˉ' ? '\u0304' : ACCENTS.get(accent)!
    // The mean of squares is not the square of a mean.
    const whole = hold === HOLD.power ? `(${text})` : text
    return whole.replaceAll(/\P{M}\p{M}*/gu, (letter) => (letter.endsWith(mark) ? letter : letter + mark))
  },
}

const ROOTS = new Map([
  [undefined, '√'],
  ['3', '∛'],
  ['4', '∜'],
])

/** Small letters where there are some, otherwise "x_max" and "e^(kt)". */
function writeBeside(base: string, tag: 'sub' | 'sup', { text, hold }: Piece): Piece {
  const words = text.replaceAll(/ ?([^\p{L}\p{N}\s]) ?/gu, '$1')
  const [, primes, others] = /^([′∘°∗†]*)(.*)$/su.exec(words)!
  const marked = base + primes!.replace('∘', '°')
  if (!others) return { text: marked, hold: HOLD.one, open: primes!.endsWith('∗') ? 'power' : undefined }
  const small = toSmallSigns(tag, others)
  const kind = tag === 'sub' ? HOLD.one : HOLD.power
  if (small !== undefined) return { text: marked + small, hold: kind }
  const isWhole = (tag === 'sub' || hold === HOLD.one) && /^(?:\p{L}\p{M}*)+$/u.test(others)
  const isInBrackets = hold === HOLD.one && /^[([].*[)\]]$/su.test(others)
  const written = isWhole || isInBrackets || Array.from(others).length === 1 ? others : `(${others})`
  const open = /[)\]]$/.test(written) ? undefined : tag === 'sub' ? 'index' : 'power'
  return { text: `${marked}${tag === 'sub' ? '_' : '^'}${written}`, hold: kind, open }
}
