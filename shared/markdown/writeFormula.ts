import {
  ACCENTS,
  baseOf,
  childrenOf,
  LARGE,
  nameOf,
  innerBaseOf,
  OPENING,
  pairBrackets,
  signOf,
  textOf,
  wordsOf,
} from './mathElements.ts'

/** How firmly a part of a formula holds together: what stands closer to it than that needs brackets around it. */
export const HOLD = { one: 0, power: 1, product: 2, quotient: 3, sum: 4 } as const
type Hold = (typeof HOLD)[keyof typeof HOLD]

export interface Piece {
  text: string
  hold: Hold
  /** What a factor behind it would become part of: "x/2" of the lower half, "√2" of the root, "e^x" of the power. */
  open?: 'quotient' | 'power' | 'index' | 'operator' | undefined
  /** Upright, such as units and remarks. */
  isText?: boolean
  isName?: boolean
  /** "dx" and "Δt" are single things. */
  isDifference?: boolean
}

/** What is written so far. */
interface Line {
  text: string
  hold: Hold
  factors: number
  /** What the next factor would be attached to; none behind a sign. */
  last?: Piece | undefined
  sign: string
  isApart: boolean
  hasName?: boolean
}

/** How the parts of a formula are said in a single line: with signs, or in words. */
export interface Voice {
  /** Between what stands side by side; words need it, and a pause where signs are clear by themselves. */
  gap: '' | ' '
  /** Between factors that would be taken for something else side by side. */
  times: string
  /** As in Japanese, where a factor before a fraction would become part of its lower half. */
  isLowerFirst?: boolean
  quotient(numerator: string, denominator: string): string
  root(radicand: string, degree: Piece | undefined): Piece
  /** Below and above what stands on the line. */
  index(base: string, index: Piece): Piece
  power(base: string, exponent: Piece): Piece
  /** Of sums, integrals and limits. */
  limits(sign: string, from: Piece | undefined, to: Piece | undefined): string
  accent(base: Piece, accent: string, isBelow: boolean): string
}

/** Half a sum, and the sum of a half, look different on the screen; in a line, brackets tell them apart. */
export function writeFormula(root: Element, voice: Voice): string {
  return new Writer(voice).row([root]).text
}

/** Functions with a range of their own. */
const RANGED = /^(?:lim|max|min|sup|inf|arg|lim ?sup|lim ?inf|arg ?max|arg ?min)$/
/** Hold factors together, and are written close to them. */
const TIMES = /^[⋅·∗⋆∘/]$/
const DIVIDES = /^[/÷:]$/
/** Any other sign of mathematics stands between two things, with a blank on both sides. */
const BETWEEN = /^(?![¬∀∃∄∂∇√∞∠∡△∅⋯⋮⋱⊤↑↓|‖])[\p{Sm}←-⇿−±∓×÷:]$/u
const SMALL = /[⁰¹²³⁴-⁹ⁿ]$/
const DIGIT = /[\d⁰¹²³⁴-⁹₀-₉½⅓⅔¼¾]$/

class Writer {
  private readonly voice: Voice
  /** Of the brackets that begin there. */
  private readonly closings = new Map<Element, Element>()

  constructor(voice: Voice) {
    this.voice = voice
  }

  row(row: readonly Element[]): Piece {
    const elements = flatten(row)
    for (const [opening, closing] of pairBrackets(elements)) this.closings.set(opening, closing)
    return this.line(elements)
  }

  private line(elements: readonly Element[]): Piece {
    const line: Line = { text: '', hold: HOLD.one, factors: 0, sign: '', isApart: false }
    for (let at = 0; at < elements.length; at += 1) at = this.next(line, elements, at)
    const text = line.text.replaceAll(/^ +| +$/g, '')
    const isDifference =
      line.factors === 2 && line.hold === HOLD.product && /^[dΔδ∂]$/.test(textOf(elements[0]!))
    return { text, hold: isDifference ? HOLD.power : line.hold, open: line.last?.open, isDifference }
  }

  /** Writes what begins there, and says where that ends. */
  private next(line: Line, elements: readonly Element[], at: number): number {
    const element = elements[at]!
    const follower = elements[at + 1]
    const sign = /^m[io]$/.test(element.localName) ? signOf(element).trim() : ''
    const closing = this.findClosing(elements, at)
    if (closing > at) {
      this.add(line, this.inBrackets(sign, elements.slice(at + 1, closing), elements[closing]!), follower)
      return closing
    }
    if (element.hasAttribute('linebreak')) {
      line.text = `${line.text.trimEnd()}\n`
      Object.assign(line, { last: undefined, sign: '', isApart: false })
    } else if (element.localName === 'mspace') {
      const width = Number.parseFloat(element.getAttribute('width') ?? '0')
      if (width >= 1) Object.assign(line, { text: `${line.text}\u2003`, last: undefined })
      else if (width > 0) line.isApart = true
    } else if (sign === '{' && follower?.localName === 'mtable') {
      // Of cases, only the first bracket is drawn.
      this.add(line, { text: `{${this.table(follower)}}`, hold: HOLD.one })
      return at + 1
    } else if (element.localName === 'mtext' && !textOf(element)) line.isApart = true
    else if (element.localName === 'menclose') this.add(line, { text: '□', hold: HOLD.one }, follower)
    else if (!textOf(element).replaceAll(UNSEEN, '')) return at
    else if (isName(element, follower)) return this.call(line, elements, at)
    else if (/^[,;]$/.test(sign)) {
      line.text = `${line.text.trimEnd()}${sign} `
      Object.assign(line, { hold: HOLD.sum, last: undefined, sign })
    } else if (/^[[\].]$/.test(sign)) {
      // Of an interval such as "]0, 1[", and the end of a sentence.
      line.text += sign
      line.last &&= { text: sign, hold: HOLD.one }
    } else if (/^(?:[!%]|′+)$/.test(sign)) {
      line.text += sign
      // "√(n!)" is not "√n!".
      if (sign === '!') line.hold = Math.max(line.hold, HOLD.power) as Hold
    } else if (isOperator(element)) this.operate(line, element, follower)
    else this.add(line, this.piece(element), elements[at + 1])
    return at
  }

  /** Signs between two things, and before a single one. */
  private operate(line: Line, element: Element, follower: Element | undefined): void {
    const written = this.piece(element).text
    const text = this.voice.gap ? written : written.replace('⋅', '·')
    const isTight = !this.voice.gap && TIMES.test(nameOf(element)) && !line.hasName
    const isFirst = !line.last && !RELATED.test(text)
    const isLast = !follower && !RELATED.test(text)
    const isBond = element.getAttribute('lspace') === '0em' && line.last && follower
    // "a over b, + c"
    if (this.voice.gap && line.last?.open && !RELATED.test(text)) line.text += ','
    if (text === '=' && line.sign === ':') line.text = `${line.text.trimEnd()}= `
    else if (isBond || isFirst || isTight || (isLast && !this.voice.gap)) line.text += text
    else line.text = `${line.text.trimEnd()} ${text} `
    const hold = DIVIDES.test(text) ? HOLD.quotient : /^[·⋅×∗⋆∘]$/.test(text) ? HOLD.product : HOLD.sum
    line.hold = Math.max(line.hold, hold) as Hold
    Object.assign(line, { last: undefined, sign: isFirst ? '' : text, isApart: false })
  }

  private inBrackets(opening: string, inner: readonly Element[], end: Element): Piece {
    const [only, ...others] = inner
    const { text } = this.line(inner)
    const isBinomial = only?.getAttribute('linethickness') === '0px' && others.length === 0
    const whole = isBinomial ? `C(${text.replace('; ', ', ')})` : opening + text + signOf(baseOf(end)).trim()
    const piece: Piece = { text: whole, hold: HOLD.one }
    if (baseOf(end) === end) return piece
    const [, first, second] = childrenOf(end).map((part) => this.row([part]))
    return end.localName === 'msup'
      ? this.withScripts(piece, undefined, first)
      : this.withScripts(piece, first, second)
  }

  /** A function, and what it is taken of: a fraction needs brackets, or "sin x/2" would be half of "sin x". */
  private call(line: Line, elements: readonly Element[], at: number): number {
    const name = this.piece(elements[at]!)
    const start = elements[at + 1] && textOf(elements[at + 1]!) === '\u2061' ? at + 2 : at + 1
    this.add(line, { ...name, open: undefined, isText: false, isName: true })
    line.hasName = true
    // "log sub 2, n"
    if (this.voice.gap && (name.open === 'index' || name.open === 'power')) line.text += ','
    line.last = undefined
    const next = elements[start]
    if (!next) return start - 1
    const isLarge = LARGE.test(nameOf(elements[at]!))
    const isBracket = OPENING.test(textOf(next)) && !isLarge
    line.hold = Math.max(line.hold, isBracket ? HOLD.product : HOLD.quotient) as Hold
    const isRanged = isLarge || RANGED.test(nameOf(elements[at]!))
    const end = this.findEndOfArgument(elements, start)
    const argument = elements.slice(start, end)
    if (!isRanged && argument.some(({ localName }) => localName === 'mfrac')) {
      line.text += `(${this.line(argument).text})`
      line.last = { text: ')', hold: HOLD.one }
      return end - 1
    }
    if (!isBracket || (isRanged && baseOf(elements[at]!) !== elements[at]) || this.voice.gap) line.text += ' '
    return start - 1
  }

  private findClosing(elements: readonly Element[], at: number): number {
    const closing = this.closings.get(elements[at]!)
    return closing ? elements.indexOf(closing, at) : -1
  }

  private findEndOfArgument(elements: readonly Element[], start: number): number {
    const isFactor = elements[start]!.localName === 'mfrac' && isNumeric(elements[start]!)
    for (let at = start; at < elements.length; at += 1) {
      const element = elements[at]!
      const text = textOf(element)
      if (isFactor && at === start + 1 && this.closings.has(element))
        return this.findClosing(elements, at) + 1
      const isEnd =
        /^[,;()[\]{}|]$/.test(signOf(element)) ||
        isOperator(element) ||
        isName(element, elements[at + 1]) ||
        /^m(?:text|space)$/.test(element.localName) ||
        (text === 'd' && at > start)
      if (isEnd) return at
    }
    return elements.length
  }

  private add(line: Line, piece: Piece, follower?: Element): void {
    const isPostfixed = follower !== undefined && /^[!%]$/.test(textOf(follower))
    const isDivisor = DIVIDES.test(line.sign) && piece.hold === HOLD.quotient
    const whole: Piece =
      (isPostfixed && piece.hold > HOLD.one && piece.open !== 'power') || isDivisor
        ? { text: `(${piece.text})`, hold: HOLD.one }
        : piece
    if (line.last) line.text += this.between(line, line.last, whole)
    // "1 +, r over n"
    else if (this.voice.gap && whole.open === 'quotient' && /^[+−±∓]$/.test(line.sign) && line.factors > 0)
      line.text = `${line.text.trimEnd()}, `
    line.text += whole.text
    line.factors += 1
    const hold = line.factors > 1 ? Math.max(HOLD.product, whole.hold) : whole.hold
    line.hold = Math.max(line.hold, hold) as Hold
    Object.assign(line, { last: whole, sign: '', isApart: false })
  }

  /** What keeps two factors from being read as something else. */
  private between(line: Line, last: Piece, next: Piece): string {
    const { gap, times } = this.voice
    const blank = /\s$/.test(line.text) || /^\s/.test(next.text) ? '' : ' '
    // Indices that stand by themselves, and the end of "0.16̅".
    if (/^(?:\|?[_^₀-₉]|\d\p{M})/u.test(next.text)) return gap
    // Many platforms would make a link of "[A](t)".
    if (last.text.endsWith(']') && next.text.startsWith('(')) return ' '
    if (last.open === 'quotient') return next.isText ? blank : times
    if (last.open === 'operator' || next.open === 'operator') return blank
    if (DIGIT.test(last.text) && /^[\d½⅓⅔¼¾]/.test(next.text)) {
      // "2½" and "1 3/5" are numbers of their own.
      if (/^\d+$/.test(last.text) && next.hold === HOLD.quotient) return !next.open ? '' : gap ? ' & ' : ' '
      return line.isApart ? ' ' : times
    }
    // "r²√3" could be a square root.
    if (SMALL.test(last.text) && next.text.startsWith('√')) return times
    if (this.voice.isLowerFirst && next.open === 'quotient') return times
    if (last.open === 'power') {
      if (!gap) return blank
      // In "f to the power of −1, (x)" nothing is multiplied.
      return next.isText || /^\([^\s+−]+\)$/.test(next.text) ? ', ' : times
    }
    if (last.open === 'index' && /^[\p{L}\p{N}]/u.test(next.text)) return gap ? times : blank
    if ((next.open === 'quotient' && next.text.startsWith('(')) || /^[ⁿ⁰-⁹¹²³^]\S*√/u.test(next.text))
      return times
    const isWord = next.isText && (/^\p{Ll}{2}/u.test(next.text) || /^[\d.,½⅓⅔¼¾]+$/.test(last.text))
    const isBehindWord = last.isText && /\p{Ll}{2}$/u.test(last.text) && /^[\p{L}\p{N}]/u.test(next.text)
    return line.isApart || next.isName || isWord || isBehindWord ? blank : gap
  }

  private group(piece: Piece, hold: Hold): string {
    return piece.hold > hold ? `(${piece.text})` : piece.text
  }

  /** One part that stands by itself. */
  piece(element: Element): Piece {
    const children = childrenOf(element)
    const [first, second, third] = children
    switch (element.localName) {
      case 'mfrac':
        return this.quotient(element, first!, second!)
      case 'msqrt':
        return this.root(this.row(children))
      case 'mroot':
        return this.root(this.row([first!]), this.row([second!]))
      case 'msub':
      case 'munder':
        return this.scripts(element, first!, second, undefined)
      case 'msup':
      case 'mover':
        return this.scripts(element, first!, undefined, second)
      case 'msubsup':
      case 'munderover':
        return this.scripts(element, first!, second, third)
      case 'mtable':
        return { text: this.table(element), hold: HOLD.sum }
      default: {
        const words = wordsOf(element)?.replaceAll(UNSEEN, '')
        if (words === undefined || SYMBOL.test(words))
          return { text: signOf(element).replaceAll(UNSEEN, ''), hold: HOLD.one }
        return { text: words, hold: holdOfWords(words), isText: true }
      }
    }
  }

  private quotient(element: Element, first: Element, second: Element): Piece {
    const [upper, lower] = [this.row([first]), this.row([second])]
    // Without its line it is no fraction.
    if (element.getAttribute('linethickness') === '0px')
      return { text: `${upper.text}; ${lower.text}`, hold: HOLD.sum }
    const sign = isNumeric(element) && FRACTIONS.get(`${upper.text}/${lower.text}`)
    if (sign) return { text: sign, hold: HOLD.quotient }
    // In "a/(dx)", d may be a distance.
    const isWhole = !lower.isDifference || !lower.text.startsWith('d') || textOf(first).startsWith('d')
    const isDerivative = /^[d∂]\d*$/.test(textOf(first)) && /^[d∂]/.test(textOf(second))
    return {
      text: this.voice.quotient(
        this.group(upper, HOLD.product),
        this.group(lower, isWhole ? HOLD.power : HOLD.one),
      ),
      hold: HOLD.quotient,
      open: isDerivative ? 'operator' : 'quotient',
    }
  }

  private root(radicand: Piece, degree?: Piece): Piece {
    return this.voice.root(this.group(radicand, HOLD.one), degree)
  }

  private scripts(element: Element, first: Element, lower?: Element, upper?: Element): Piece {
    const beside = lower ?? upper!
    const isAccent = element.hasAttribute('accent') || element.hasAttribute('accentunder')
    if (isAccent && ACCENTS.has(textOf(beside))) {
      const base = this.row([first])
      // A line to write on, as in "3 + ____ = 8".
      if (lower && !base.text.trim()) return { text: '____', hold: HOLD.one }
      const text = this.voice.accent(base, textOf(beside), Boolean(lower))
      return { text, hold: base.hold > HOLD.one && !this.voice.gap ? HOLD.power : HOLD.one }
    }
    // The braces above and below a part only show how far it goes.
    if (/^[⏞⏟]$/.test(textOf(beside))) return this.row([first])
    const sign = nameOf(first)
    const [below, above] = [lower, upper].map((part) => {
      const piece = part && this.row([part])
      return piece?.text.trim() ? piece : undefined
    })
    if (LARGE.test(sign) || RANGED.test(sign))
      return { text: this.voice.limits(sign, below, above), hold: HOLD.quotient }
    if (/^m(?:under|over)/.test(element.localName)) {
      const label = [below, above]
        .map((piece) => piece?.text)
        .filter(Boolean)
        .join('; ')
      if (/[⏞⏟]$/.test(textOf(first)))
        return {
          text: `${this.row([first]).text} (${/\p{L}{2}/u.test(label) || RELATED.test(label) ? label : `= ${label}`})`,
          hold: HOLD.sum,
        }
      return { text: sign + (label && `(${label})`), hold: HOLD.one }
    }
    return this.withScripts(this.base(first), below, above)
  }

  private base(element: Element): Piece {
    const isText = wordsOf(element) !== undefined
    const piece = isText ? this.piece(element) : this.row([element])
    // "m/s²" is a unit of its own.
    return isText || isName(element) || /[|]$|^!$/.test(piece.text) ? { ...piece, hold: HOLD.one } : piece
  }

  withScripts(base: Piece, below: Piece | undefined, above: Piece | undefined): Piece {
    // Those of an atom stand before it, the upper one first.
    if (!base.text && below && above) {
      const upper = this.voice.power('', above)
      return { ...upper, text: upper.text + this.voice.index('', below).text }
    }
    const text = this.group(base, HOLD.one)
    // "[x²] from 0 to 1"
    if (this.voice.gap && below && above && /[\]|)]$/.test(text))
      return { text: this.voice.limits(text, below, above), hold: HOLD.one }
    const indexed = below ? this.voice.index(text, below) : { text, hold: HOLD.one }
    return { ...(above ? this.voice.power(indexed.text, above) : indexed), isText: base.isText ?? false }
  }

  private table(table: Element): string {
    const lines = table.getAttribute('columnlines')?.split(' ') ?? []
    const isClose = table.getAttribute('columnspacing')?.startsWith('0em') === true
    const rows = childrenOf(table).map((row) => {
      let text = ''
      for (const [index, cell] of childrenOf(row).entries()) {
        const isMark = cell.className === 'mml-eqn-num' || table.hasAttribute('width')
        const next = cell.className === 'mml-eqn-num' ? textOf(cell) : this.row(childrenOf(cell)).text.trim()
        if (!next) continue
        // "x, x ≥ 0" and "(a, −b)": a blank would multiply or subtract. An equation just goes on.
        const goesOn = isClose || RELATED.test(next) || /[,;=≤≥<>≈]$/.test(text)
        if (text) text += lines[index - 1] === 'solid' ? ' | ' : isMark ? '\u2003' : goesOn ? ' ' : ', '
        text += next
      }
      return text.replace(/[,;]$/, '')
    })
    // Equations below each other, or a matrix and cases, whose brackets stand around them.
    return rows.join(isClose ? '\n' : '; ')
  }
}

const RELATED = /^[=≠<>≤≥≈≡→⇒⇔]/
/** They only show where something begins or ends. */
const UNSEEN = /[\u2061-\u2064\u200b]/g

const isNumeric = (fraction: Element): boolean =>
  childrenOf(fraction).every((part) => /^\d+$/.test(textOf(part)))

const FRACTIONS = new Map([
  ['1/2', '½'],
  ['1/3', '⅓'],
  ['2/3', '⅔'],
  ['1/4', '¼'],
  ['3/4', '¾'],
])

/** "new - old" is a difference and "J/kg" a quotient, also in upright letters. */
const holdOfWords = (text: string): Hold =>
  /\s[-–−+]\s|[+−=]/.test(text.trim())
    ? HOLD.sum
    : /[/÷]/.test(text)
      ? HOLD.quotient
      : /[^\s,]\s+[^\s]|[·×*]/.test(text.trim())
        ? HOLD.product
        : HOLD.one

const isText = (element: Element): boolean => wordsOf(element) !== undefined

/** What is on one line, without what only groups or paints it. */
function flatten(elements: readonly Element[]): Element[] {
  return elements.flatMap((element) => {
    const children = childrenOf(element)
    if (element.localName === 'mphantom') return []
    // A box to write in.
    if (element.localName === 'menclose' && !textOf(element)) return [element]
    if (!/^(?:mrow|mstyle|mpadded|menclose|mo|mi|math)$/.test(element.localName) || !children.length)
      return [element]
    return isText(element) && !/[|‖]/.test(wordsOf(element)!) ? [element] : flatten(children)
  })
}

const SYMBOL = /^[\p{Script=Greek}\P{L}]$/u

const isName = (element: Element, next?: Element): boolean =>
  next?.textContent === '\u2061' ||
  LARGE.test(nameOf(element)) ||
  innerBaseOf(element).textContent.endsWith('\u2061')

function isOperator(element: Element): boolean {
  if (!/^m(?:o|i|under|over|underover)$/.test(element.localName) || element.hasAttribute('accent'))
    return false
  const sign = signOf(innerBaseOf(element)).trim()
  return BETWEEN.test(sign) || TIMES.test(sign) || /^[|‖]$/.test(sign)
}
