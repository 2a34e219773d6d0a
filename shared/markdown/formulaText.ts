import { type Formula, isDisplayed, sourceOfFormula } from './formulas.ts'
import { formulaRanges } from './dollars.ts'
import { ACCENTS, childrenOf, readMathMl, signOf, textOf, wordsOf } from './mathMl.ts'
import { replaceRanges } from './ranges.ts'
import { toPlainWords } from './withoutHtml.ts'

/** No platform draws formulas, and few people read LaTeX: "v = Δx/Δt", "E = ½mv²" in letters and signs. */
export function formulaToText(formula: Formula): string {
  const root = readMathMl(formula.value, isDisplayed(formula))
  if (!root) return sourceOfFormula(formula)
  return write(root)
    .replaceAll(/[^\S\n\u2003]+/g, ' ')
    .replaceAll(/^ | $/gm, '')
    .trim()
}

/** Those within a text that is no Markdown otherwise, such as a cell. */
export const writeFormulas = (text: string): string =>
  replaceRanges(text, formulaRanges(text), (source) => {
    const [mark] = /^\$+/.exec(source)!
    return formulaToText({ type: 'inlineMath', value: source.slice(mark.length, -mark.length) })
  })

const APART = /^[=≠<>≤≥≈≡∼≃≅→←⇒⇔⇌↔⟶⟵⟹⟺+−±∓×÷∈∉⊂⊆∪∩∧∨]$/

function writeRow(elements: readonly Element[]): string {
  let text = ''
  for (const [index, element] of elements.entries()) {
    const sign = element.localName === 'mo' ? textOf(element) : ''
    const isFirst = !text.trim() || /[([{=<>≤≥≈,;×/]\s*$/.test(text)
    const next = elements[index + 1]
    if (/[\p{L}\p{N}]$/u.test(text) && NAME.test(textOf(baseOf(element)))) text += ' '
    // Between "sin" and what it is taken of.
    if (sign === '\u2061') text += next && !/^[([]/.test(textOf(next)) ? ' ' : ''
    else if (/^[,;]$/.test(sign)) text += `${sign} `
    else if (!next && /^[=≈]$/.test(sign)) text += ` ${sign}`
    else if (!next || !APART.test(sign)) text += write(element)
    else text += isFirst && /[+−±∓]/.test(sign) ? sign : ` ${sign} `
    if (next && isFactor(next)) text += gapBehind(element, text)
    if (LARGE.test(textOf(baseOf(element)))) text += ' '
  }
  return text
}

const isFactor = (element: Element): boolean =>
  /^m(?:i|n|frac|row|su[bp]|subsup|sqrt|root)$/.test(element.localName)
    ? /^[^\s)]/.test(element.textContent)
    : /^[([]$/.test(textOf(element))

/** The next factor would belong below the line of a fraction, or under a root: "√2·x", "h/2·(a + b)". */
function gapBehind({ localName: name }: Element, text: string): '' | ' ' | '·' {
  if (name === 'mfrac' && text.includes('/')) return DERIVATIVE.test(text) ? ' ' : '·'
  return /^m(?:sqrt|root)$/.test(name) && !text.endsWith(')') ? '·' : ''
}

/** "d/dx" of what follows. */
const DERIVATIVE = /(?<!\p{L})[d∂][²³]?\/[d∂]\p{L}[²³]?$/u
/** Of a function, with the sign that stands behind it. */
const NAME = /^[a-z]{2,}\u2061?$/
const LARGE = /^(?:[∑∏∫∬∭∮]|(?:lim|max|min|sup|inf)\u2061)$/
const baseOf = (element: Element): Element =>
  /^m(?:su[bp]|under|over)/.test(element.localName) ? element.firstElementChild! : element

function write(element: Element): string {
  const children = childrenOf(element)
  const [first, second, third] = children
  switch (element.localName) {
    case 'mi':
    case 'mn':
    case 'mo':
      return signOf(element).replaceAll('\u2061', '').replace('⋅', '·')
    case 'mspace':
      return writeSpace(Number.parseFloat(element.getAttribute('width') ?? '1'))
    case 'mfrac':
      return element.getAttribute('linethickness') === '0px'
        ? `${write(first!)}; ${write(second!)}`
        : (children.every(isNumber) && FRACTIONS.get(`${textOf(first!)}/${textOf(second!)}`)) ||
            `${group(first!)}/${group(second!, FACTOR)}`
    case 'msqrt':
      return `√${groupText(writeRow(children).trim(), FACTOR)}`
    case 'mroot':
      return `${small('sup', write(second!))}√${group(first!, FACTOR)}`
    case 'msub':
      return write(first!) + small('sub', write(second!))
    case 'msup':
      return write(first!) + small('sup', write(second!))
    case 'msubsup':
    case 'munderover':
      // Those of an atom stand before it, the upper one first.
      if (!textOf(first!)) return small('sup', write(third!)) + small('sub', write(second!))
      return write(first!) + small('sub', write(second!)) + small('sup', write(third!))
    case 'munder':
    case 'mover':
      return writeBeside(element, first!, second!)
    case 'mtable':
      return writeTable(element)
    default:
      // Of cases, only the first bracket is drawn.
      return wordsOf(element) ?? writeRow(children) + (isOpen(children) ? '}' : '')
  }
}

const isOpen = ([first, ...rest]: readonly Element[]): boolean =>
  first?.getAttribute('fence') === 'true' && textOf(first) === '{' && rest.at(-1)?.localName === 'mtable'

const isNumber = ({ localName }: Element): boolean => localName === 'mn'

const FRACTIONS = new Map([
  ['1/2', '½'],
  ['1/3', '⅓'],
  ['2/3', '⅔'],
  ['1/4', '¼'],
  ['3/4', '¾'],
])

/** Numbers, units, letters with their indices, and "Δt". */
const FACTOR = /^(?:√\([^()]*\)|√?(?:[\d.,]+|[dΔ∂]?\p{L}\p{M}*(?:_\p{L}+)?[′₀-₉⁺⁻⁰¹²³⁴-⁹]*))$/u
const TERM = /^(?:√?[\p{L}\p{M}\p{N}.,′∂_]*|[\p{L}√]?\([^()]*\))$/u

/** Brackets keep together what a line or a roof did. */
const group = (element: Element, whole = TERM): string =>
  wordsOf(element)?.trim() ?? groupText(write(element).trim(), whole)
const groupText = (text: string, whole = TERM): string => (whole.test(text) ? text : `(${text})`)

const writeSpace = (width: number): string => (width >= 1 ? '\u2003' : width > 0 ? ' ' : '')

function small(tag: 'sub' | 'sup', text: string): string {
  const words = text.replaceAll(/\s/g, '')
  if (!words || /^[′°∘∗†]+$/.test(words)) return words.replace('∘', '°')
  const [written] = toPlainWords({ type: 'tagged', tag, children: [{ type: 'text', value: words }] })
  if (written?.type === 'text' && written.value !== words) return written.value
  const mark = tag === 'sub' ? '_' : '^'
  return Array.from(words).length > 1 && !/^\p{L}+$/u.test(words) ? `${mark}(${words})` : mark + words
}

function writeBeside(element: Element, base: Element, beside: Element): string {
  const sign = textOf(beside)
  const text = write(base)
  if (beside.localName === 'mo') {
    const accent = sign === '‾' ? '\u0305' : ACCENTS.get(sign)
    if (accent) return Array.from(text, (letter) => letter + accent).join('')
    if (/^[⏞⏟_]$/.test(sign)) return text
  }
  const label = write(beside).trim()
  if (APART.test(text.trim())) return ` ${text.trim()}${label && `(${label})`} `
  if (/[⏞⏟]$/.test(textOf(base))) return `${text} (${label})`
  return element.localName === 'munder' ? text + small('sub', write(beside)) : `${text}(${write(beside)})`
}

/** The gap before what can't go on with the term in front of it, as "= 5" does. */
const CONDITION = /(?<![,;]\s*)\t\s*(?=[\p{L}\p{N}(|√])/gu

function writeTable(table: Element): string {
  const brace = table.previousElementSibling
  const isCases = brace !== null && textOf(brace) === '{'
  const rows = childrenOf(table).map((row) => {
    const cells = childrenOf(row)
      .map((cell) => writeRow(childrenOf(cell)) || (cell.className === 'mml-eqn-num' ? textOf(cell) : ''))
      .filter(Boolean)
      .join('\t')
    // "x, x ≥ 0": a blank would multiply.
    return isCases ? cells.replaceAll(CONDITION, ', ') : cells
  })
  // Equations below each other, or a matrix and cases, whose brackets stand around them.
  return rows.join(table.getAttribute('columnspacing') === '0em' ? '\n' : '; ')
}
