import { typeset } from '@shared/markdown/typeset'
import type { TFunction } from 'i18next'

/**
 * A formula as one reads it to another: "A = P (1 + r over n) to the power of n t". Signs such as = and √ stay, since screen
 * readers know their names in every language.
 */
export function formulaToSpeech(tex: string, t: TFunction): string {
  const markup = typeset(tex, { output: 'mathml', displayMode: true })
  if (!markup) return tex
  const math = new DOMParser().parseFromString(markup, 'text/html').querySelector('semantics > :first-child')
  return readNode(math!, t)
}

const SQUARE_OR_CUBE = /^[23]$/
const WORD = /[\p{L}\p{N}]/u
/** They only show where something begins or ends. */
const UNSAID = /[\u2061-\u2064\u23de\u23df\u200b]/g

function readNode(node: Element, t: TFunction): string {
  const parts = Array.from(node.children, (child) => readNode(child, t))
  const [base = '', second = '', third = ''] = parts
  switch (node.localName) {
    case 'annotation':
    case 'mphantom':
      return ''
    case 'mfrac':
      // Without its line it is no fraction.
      if (node.getAttribute('linethickness') === '0px') return `${base}, ${second}`
      return t('message.formula.fraction', { numerator: group(base), denominator: groupFactors(second) })
    case 'msqrt':
      return `√${groupFactors(join(parts))}`
    case 'mroot':
      return `${second} √${groupFactors(base)}`
    case 'msup':
      return raise(base, second, t)
    case 'msubsup':
    case 'munderover':
      // Sums and integrals.
      if (!WORD.test(base)) return `${t('message.formula.range', { sign: base, from: second, to: third })},`
      return raise(join([base, second]), third, t)
    case 'mtable':
      return parts.join('; ')
    case 'mtr':
      return parts.filter(Boolean).join(', ')
    default:
      return node.children.length > 0 ? join(parts) : node.textContent.replace(UNSAID, '').trim()
  }
}

function raise(base: string, exponent: string, t: TFunction): string {
  if (base && SQUARE_OR_CUBE.test(exponent)) return base + (exponent === '2' ? '²' : '³')
  if (exponent === '∘') return `${base}°`
  // A prime, a star, or the charge of an ion.
  if (!base || !WORD.test(exponent)) return join([base, exponent])
  return t('message.formula.power', { base, exponent: group(exponent) })
}

/** Keeps together what others see above or below a line. */
function group(text: string): string {
  const outside = text.replace(/\([^()]*\)/g, '')
  return /\s[^\p{L}\p{N}\s]+\s/u.test(outside) ? `(${text})` : text
}

/** "1 over (2 x)" is not "1 over 2", times x. Words and "d x" belong together by themselves. */
const groupFactors = (text: string): string => (PRODUCT.test(text) ? `(${text})` : group(text))
const PRODUCT = /^(?![d∂] \S+$)(?=.* )(?:.* )?(?:\p{N}+|\p{L})(?: |$)/u

const join = (parts: readonly string[]): string =>
  parts
    .filter(Boolean)
    .join(' ')
    .replace(/([([]) | (?=[)\],])/g, '$1')
