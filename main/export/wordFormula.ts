import { type ParagraphChild, XmlComponent } from 'docx'

import { ACCENTS, baseOf, childrenOf, pairBrackets, readMathMl, signOf, textOf, wordsOf } from './mathMl.ts'

/** A formula as Word's own editor of formulas has it. Undefined for what is none: it stays as it was written. */
export function writeWordFormula(
  tex: string,
  isDisplay: boolean,
  nextNumber: () => number,
): ParagraphChild | undefined {
  const root = readMathMl(tex, isDisplay, nextNumber)
  if (!root) return undefined
  // Word takes it within a paragraph; the types name only other things.
  return part('m:oMath', ...writeRow([root])) as ParagraphChild
}

/** Has it stand in the middle of its paragraph, which holds nothing else. */
export const centerFormula = (formula: ParagraphChild): ParagraphChild =>
  part('m:oMathPara', formula as Part) as ParagraphChild

// ---- parts of Word --------------------------------------------------------------------------------------

class Part extends XmlComponent {
  constructor(name: string, attributes: Record<string, string>, children: readonly (Part | string)[]) {
    super(name)
    this.root.push({ _attr: attributes }, ...children)
  }
}

const part = (name: string, ...children: readonly (Part | string)[]) => new Part(name, {}, children)
const value = (name: string, text: string) => new Part(name, { 'm:val': text }, [])

/** Word draws a box where nothing stands. */
const filled = (name: string, children: readonly Part[]) =>
  part(name, ...(children.length > 0 ? children : [run('\u200B')]))

const FONT = new Part('w:rFonts', { 'w:ascii': 'Cambria Math', 'w:hAnsi': 'Cambria Math' }, [])

const run = (text: string, ...looks: Part[]): Part =>
  part(
    'm:r',
    ...(looks.length > 0 ? [part('m:rPr', ...looks)] : []),
    part('w:rPr', FONT),
    new Part('m:t', { 'xml:space': 'preserve' }, [text]),
  )

// ---- what KaTeX makes of a formula ------------------------------------------------------------------------

/** Signs that Word draws as large as what follows them, and LibreOffice as well. */
const LARGE = /^[∑∏∐∫∬∭∮∯∰]$/
/** LibreOffice takes them for a command that lacks something. */
const COMMAND = /^[⋃⋂⋁⋀⨁⨂⨀⨄⨆]$/
/** What these don't reach over. */
const END_OF_TERM = /^[=≠<>≤≥≈≡∼≃≅→⇒⇔←+−±,;]$/
const RELATION = /^[=≠<>≤≥≈≡∼≃≅→⇒⇔]/

function writeRow(elements: readonly Element[], pairs = pairBrackets(elements)): Part[] {
  const parts: Part[] = []
  // LibreOffice wants something before the "=" with which the lines of an equation begin.
  const first = elements.find(textOf)
  if (elements.length > 1 && first?.localName === 'mo' && RELATION.test(textOf(first)))
    parts.push(run('\u200B', TEXT))
  for (let at = 0; at < elements.length; at += 1) {
    const element = elements[at]!
    const sign = largeSignOf(element)
    const closing = BRACKET.test(textOf(element)) ? elements.indexOf(pairs.get(element)!, at) : -1
    if (sign) {
      const end = findEndOfTerm(elements, at + 1)
      parts.push(writeLarge(element, sign, writeRow(elements.slice(at + 1, end), pairs)))
      at = end - 1
    } else if (closing > at && /^m(?:o$|su)/.test(elements[closing]!.localName)) {
      const bracket = elements[closing]!
      const inner = writeRow(elements.slice(at + 1, closing), pairs)
      const whole = inBrackets(signOf(element), signOf(baseOf(bracket)), inner)
      parts.push(bracket.localName === 'mo' ? whole : writeIndices(bracket, [whole]))
      at = closing
    } else if (textOf(element) === '\u2061') {
      // Between "sin" and what it is taken of.
      const next = elements[at + 1]
      if (next && !BRACKET.test(textOf(next)[0]!)) parts.push(run('\u2009', TEXT))
    } else if (hasNoBase(element)) {
      if (!textOf(element)) continue
      const isBehind = at > 0 && /[\p{L}\d)\]]$/u.test(textOf(elements[at - 1]!))
      if (isBehind) parts.push(writeIndices(element, parts.splice(-1)))
      else parts.push(writeIndicesBefore(element, elements[++at]))
    } else if (element.localName === 'mo' && (at === elements.length - 1 || BRACKET.test(textOf(element)))) {
      // LibreOffice would miss what follows the sign in "3+", and the other bracket of "]0, 1[".
      if (textOf(element)) parts.push(run(signOf(element), TEXT))
    } else parts.push(...write(element))
  }
  return parts
}

const BRACKET = /^[()[\]{}]$/

const inBrackets = (begin: string, end: string, inner: readonly Part[]): Part =>
  part('m:d', part('m:dPr', value('m:begChr', begin), value('m:endChr', end)), filled('m:e', inner))

function findEndOfTerm(elements: readonly Element[], start: number): number {
  let depth = 0
  for (let at = start; at < elements.length; at += 1) {
    const text = textOf(elements[at]!)
    if (/^[([{]$/.test(text)) depth += 1
    if (/^[)\]}]$/.test(text)) depth -= 1
    if (depth < 0 || (depth === 0 && END_OF_TERM.test(text))) return at
  }
  return elements.length
}

/** Indices of chemical formulas stand beside letters that they don't belong to. */
const hasNoBase = (element: Element): boolean =>
  /^ms(?:ub|up)/.test(element.localName) && !textOf(element.firstElementChild!)

function writeIndices(element: Element, base: readonly Part[]): Part {
  const [, first, second] = childrenOf(element).map((child) => writeRow([child]))
  const inner = filled('m:e', base)
  if (element.localName === 'msub') return part('m:sSub', inner, filled('m:sub', first!))
  if (element.localName === 'msup') return part('m:sSup', inner, filled('m:sup', first!))
  return part('m:sSubSup', inner, filled('m:sub', first!), filled('m:sup', second!))
}

function writeIndicesBefore(element: Element, next: Element | undefined): Part {
  const [, first = [], second = []] = childrenOf(element).map((child) => writeRow([child]))
  const [lower, upper] = element.localName === 'msup' ? [second, first] : [first, second]
  return part(
    'm:sPre',
    filled('m:sub', lower),
    filled('m:sup', upper),
    filled('m:e', next ? write(next) : []),
  )
}

function largeSignOf(element: Element): string | undefined {
  const base = baseOf(element)
  return base.localName === 'mo' && LARGE.test(textOf(base)) ? textOf(base) : undefined
}

function writeLarge(element: Element, sign: string, term: readonly Part[]): Part {
  const { localName: name } = element
  const [, first, second] = childrenOf(element)
  const hasLower = /sub|under/.test(name)
  const lower = hasLower ? first : undefined
  const upper = hasLower ? second : first
  return part(
    'm:nary',
    part(
      'm:naryPr',
      value('m:chr', sign),
      value('m:limLoc', /under|over/.test(name) ? 'undOvr' : 'subSup'),
      value('m:subHide', lower ? '0' : '1'),
      value('m:supHide', upper ? '0' : '1'),
    ),
    part('m:sub', ...(lower ? write(lower) : [])),
    part('m:sup', ...(upper ? write(upper) : [])),
    filled('m:e', term),
  )
}

function write(element: Element): Part[] {
  const words = wordsOf(element)
  if (words !== undefined) return words ? [run(words, TEXT)] : []
  const [first, second, third] = childrenOf(element)
  const inner = (name: string, child: Element | undefined) => filled(name, child ? writeRow([child]) : [])
  switch (element.localName) {
    case 'mi':
    case 'mn':
    case 'mo':
      // Such as "=" with a question mark above it.
      return element.firstElementChild ? writeRow(childrenOf(element)) : writeText(element)
    case 'mspace':
      return writeSpace(element)
    case 'mfrac': {
      const isBare = element.getAttribute('linethickness') === '0px'
      const kind = part('m:fPr', value('m:type', isBare ? 'noBar' : 'bar'))
      return [part('m:f', kind, inner('m:num', first), inner('m:den', second))]
    }
    case 'msqrt':
      return [
        part(
          'm:rad',
          part('m:radPr', value('m:degHide', '1')),
          part('m:deg'),
          filled('m:e', writeRow(childrenOf(element))),
        ),
      ]
    case 'mroot':
      return [part('m:rad', inner('m:deg', second), inner('m:e', first))]
    case 'msub':
    case 'msup':
      // As an index it would be too small to be seen in LibreOffice.
      if (/^′+$/.test(textOf(second!))) return [...write(first!), run(textOf(second!), TEXT)]
      return [writeIndices(element, write(first!))]
    case 'msubsup':
      return [writeIndices(element, write(first!))]
    case 'munderover': {
      const lower = part('m:limLow', inner('m:e', first), inner('m:lim', second))
      return [part('m:limUpp', part('m:e', lower), inner('m:lim', third))]
    }
    case 'munder':
    case 'mover':
      return [writeSignBeside(element, first!, second!)]
    case 'menclose':
      // LibreOffice draws no frames, and an empty one is a box to write in.
      return [textOf(element) ? writeFrame(element) : run('□', TEXT)]
    case 'mtable':
      return writeTable(element)
    default:
      return writeBrackets(element)
  }
}

const LOOKS: Partial<Record<string, readonly Part[]>> = {
  normal: [value('m:sty', 'p')],
  bold: [value('m:sty', 'b')],
  'bold-italic': [value('m:sty', 'bi')],
  ...Object.fromEntries(
    ['double-struck', 'script', 'fraktur', 'sans-serif', 'monospace'].map((name) => [
      name,
      [value('m:scr', name), value('m:sty', 'p')],
    ]),
  ),
}

const TEXT = value('m:nor', '1')

function writeText(element: Element): Part[] {
  const { localName: name } = element
  // "max" would be slanted, and "lim" lack something.
  if ((name === 'mi' && element.textContent.length > 1) || COMMAND.test(textOf(element)))
    return [run(signOf(element), TEXT)]
  const text = signOf(element)
  if (!text) return []
  if (text === '|') return [run(text, TEXT)]
  const variant = element.getAttribute('mathvariant') ?? ''
  if (variant === 'double-struck' && text !== element.textContent) return [run(text)]
  return [run(text, ...(LOOKS[variant] ?? []))]
}

function writeSpace(element: Element): Part[] {
  const width = element.hasAttribute('linebreak')
    ? 1
    : Number.parseFloat(element.getAttribute('width') ?? '0')
  if (width >= 1) return [run('\u2003'.repeat(Math.min(Math.round(width), 10)), TEXT)]
  return width > 0 ? [run(width > 0.2 ? '\u2005' : '\u2009', TEXT)] : []
}

function writeSignBeside(element: Element, base: Element, beside: Element): Part {
  const isAbove = element.localName === 'mover'
  const sign = beside.localName === 'mo' ? textOf(beside) : ''
  const written = write(base)
  const inner = filled('m:e', written)
  const position = value('m:pos', isAbove ? 'top' : 'bot')
  if (/^[‾_]$/.test(sign)) {
    // Where nothing stands, it is a line to write on.
    const words = written.length > 0 ? inner : part('m:e', run('\u2003\u2003', TEXT))
    return part('m:bar', part('m:barPr', position), words)
  }
  if (/^[⏞⏟]$/.test(sign)) {
    const alignment = value('m:vertJc', isAbove ? 'bot' : 'top')
    return part('m:groupChr', part('m:groupChrPr', value('m:chr', sign), position, alignment), inner)
  }
  const accent = element.hasAttribute('accent') ? ACCENTS.get(sign) : undefined
  if (accent) return part('m:acc', part('m:accPr', value('m:chr', accent)), inner)
  return part(isAbove ? 'm:limUpp' : 'm:limLow', inner, filled('m:lim', write(beside)))
}

function writeFrame(element: Element): Part {
  const notation = element.getAttribute('notation') ?? ''
  const hidden = ['Top', 'Bot', 'Left', 'Right'].map((side) => value(`m:hide${side}`, '1'))
  const strikes = [
    ...(notation.includes('horizontalstrike') ? [value('m:strikeH', '1')] : []),
    ...(notation.includes('updiagonalstrike') ? [value('m:strikeBLTR', '1')] : []),
    ...(notation.includes('downdiagonalstrike') ? [value('m:strikeTLBR', '1')] : []),
  ]
  const looks = strikes.length > 0 ? [part('m:borderBoxPr', ...hidden, ...strikes)] : []
  return part('m:borderBox', ...looks, filled('m:e', writeRow(childrenOf(element))))
}

/** Brackets that are as high as what is between them. One of the two may be missing. */
function writeBrackets(element: Element): Part[] {
  const children = childrenOf(element)
  const isBracket = (child: Element | undefined) =>
    child?.localName === 'mo' && child.getAttribute('fence') === 'true' && !child.hasAttribute('minsize')
  const begin = isBracket(children[0]) ? children.shift() : undefined
  const end = isBracket(children.at(-1)) ? children.pop() : undefined
  if (!begin && !end) return writeRow(children)
  return [inBrackets(begin ? signOf(begin) : '', end ? signOf(end) : '', writeRow(children))]
}

function writeTable(table: Element): Part[] {
  const lines = table.getAttribute('columnlines')?.split(' ') ?? []
  // Word has no lines between columns, hence a column of bars.
  const withBars = <Cell>(cells: readonly Cell[], bar: Cell): Cell[] =>
    cells.flatMap((cell, index) => (lines[index] === 'solid' ? [cell, bar] : [cell]))
  const sides = withBars(table.getAttribute('columnalign')?.split(' ') ?? [], 'center')
  const rows = childrenOf(table).map((row) => {
    const cells = childrenOf(row)
      // They only push the others to their places.
      .filter((cell) => !cell.hasAttribute('width') && cell.className !== 'mtr-glue')
      .map((cell) =>
        cell.className === 'mml-eqn-num' ? [run(`\u2003${textOf(cell)}`, TEXT)] : writeRow(childrenOf(cell)),
      )
    return withBars(cells, [run('|', TEXT)])
  })
  if (rows.length === 1 && table.getAttribute('width') === '100%')
    return rows[0]!.flatMap((cell, index) => (index > 0 ? [run('\u2003', TEXT), ...cell] : cell))
  const columns = Math.max(...rows.map((cells) => cells.length))
  const isClose = table.getAttribute('columnspacing') === '0em'
  const looks = Array.from({ length: columns }, (_, index) =>
    part('m:mc', part('m:mcPr', value('m:count', '1'), value('m:mcJc', sides[index] ?? 'center'))),
  )
  const gap = isClose ? [value('m:cGpRule', '3'), value('m:cGp', '0')] : []
  return [
    part(
      'm:m',
      part('m:mPr', ...gap, part('m:mcs', ...looks)),
      ...rows.map((cells) =>
        part('m:mr', ...Array.from({ length: columns }, (_, index) => filled('m:e', cells[index] ?? []))),
      ),
    ),
  ]
}
