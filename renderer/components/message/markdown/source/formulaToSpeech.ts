import { HOLD, type Piece, type Voice, writeFormula } from '@shared/markdown/writeFormula'
import type { TFunction } from 'i18next'

import { readFormula } from './readFormula'

/**
 * A formula as one reads it to another: "A = P (1 + r over n) to the power of n t". Signs such as = and √ stay, since screen
 * readers know their names in every language. Most are silent about brackets, bars and "!", so these are words.
 */
export function formulaToSpeech(tex: string, t: TFunction): string {
  const math = readFormula(tex, true)
  if (!math) return tex
  const text = writeFormula(math, inWords(t)).replaceAll('\n', '; ')
  const names = new Map([
    ['(', t('message.formula.open')],
    [')', t('message.formula.close')],
    ['[', t('message.formula.open_square')],
    [']', t('message.formula.close_square')],
    ['|', t('message.formula.bar')],
    ['‖', `${t('message.formula.bar')} ${t('message.formula.bar')}`],
    ['!', t('message.formula.factorial')],
  ])
  return (
    text
      // "f (x)" is clear without them.
      .replaceAll(/\([\p{L}\p{N}]\)|[()[\]|‖!]/gu, (sign) => ` ${names.get(sign) ?? sign} `)
      .replaceAll(/\s+/g, ' ')
      .replaceAll(/ (?=[,;])/g, '')
      .trim()
  )
}

const inWords = (t: TFunction): Voice => ({
  gap: ' ',
  times: ', × ',
  isLowerFirst: t('message.formula.fraction', { numerator: 1, denominator: 2 }).startsWith('2'),
  quotient: (numerator, denominator) => t('message.formula.fraction', { numerator, denominator }),
  root(radicand, degree) {
    const sign = ROOTS.get(degree?.text)
    const open = radicand.endsWith(')') ? undefined : 'quotient'
    if (sign) return { text: sign + radicand, hold: HOLD.power, open }
    const exponent = `(${t('message.formula.fraction', { numerator: 1, denominator: group(degree!) })})`
    return { text: t('message.formula.power', { base: radicand, exponent }), hold: HOLD.quotient }
  },
  index(base, index) {
    // "x 1" and "H 2 O", but "1011 sub 2" and "log sub 2".
    const isPlain = /^\d+$/.test(index.text) && /(?<!\p{Ll})\p{L}$/u.test(base)
    if (!base || isPlain) return { text: `${base} ${index.text}`.trim(), hold: HOLD.one }
    // "i j" are two numbers of a place.
    const text = t('message.formula.index', {
      base,
      index: index.hold === HOLD.product ? index.text : group(index),
    })
    return { text, hold: HOLD.one, open: 'index' }
  },
  power(base, exponent) {
    const { text } = exponent
    if (base && /^[23]$/.test(text)) {
      const gap = /\p{L}{2}$/u.test(base) ? ' ' : ''
      return { text: base + gap + (text === '2' ? '²' : '³'), hold: HOLD.power }
    }
    if (text === '∘') return { text: `${base}°`, hold: HOLD.one }
    // A prime, a star, or the charge of an ion.
    if (!base || !/[\p{L}\p{N}]/u.test(text) || /^\d*[+−]$/.test(text))
      return { text: `${base} ${text}`.trim(), hold: HOLD.one }
    return {
      text: t('message.formula.power', { base, exponent: raisedTo(exponent) }),
      hold: HOLD.quotient,
      open: 'power',
    }
  },
  limits(sign, from, to) {
    if (from && to) return `${t('message.formula.range', { sign, from: from.text, to: to.text })},`
    const [limit] = [from, to].filter(Boolean)
    return limit ? `${t('message.formula.index', { base: sign, index: limit.text })},` : sign
  },
  accent(base, accent, isBelow) {
    if (isBelow) return base.text
    const name = ACCENT_NAMES[accent]
    const said = name ? t(`message.formula.${name}`) : accent
    return `${group(base)} ${accent === '¨' ? `${said} ${said}` : said}`
  },
})

const group = ({ text, hold }: Piece): string => (hold > HOLD.one ? `(${text})` : text)

/** "−1" is clear without brackets, and "(n)" is no power but a derivative. */
function raisedTo(exponent: Piece): string {
  if (/^−[\p{L}\d]+$/u.test(exponent.text)) return exponent.text
  return group(exponent).replace(/^\(([\p{L}\p{N}]+)\)$/u, '( $1 )')
}

const ACCENT_NAMES: Partial<Record<string, 'overline' | 'hat' | 'dot' | 'tilde' | 'vector'>> = {
  '‾': 'overline',
  ˉ: 'overline',
  '^': 'hat',
  '˙': 'dot',
  '¨': 'dot',
  '~': 'tilde',
  '˜': 'tilde',
  '\u20D7': 'vector',
  '→': 'vector',
}

const ROOTS = new Map([
  [undefined, '√'],
  ['3', '∛'],
  ['4', '∜'],
])
