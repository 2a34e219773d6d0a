/** The parts of a formula as KaTeX has them in MathML, for whoever writes it in another way. */
export const childrenOf = (element: Element): Element[] => [...element.children]

export const textOf = (element: Element): string => element.textContent.trim()

/** What carries indices or limits. */
export const baseOf = (element: Element): Element =>
  /^m(?:su[bp]|under|over)/.test(element.localName) ? element.firstElementChild! : element

/** The name of a function or a large sign, without what is above and below it. */
export const nameOf = (element: Element): string =>
  textOf(innerBaseOf(element)).replaceAll('\u2061', '').replaceAll(/\s/g, ' ')

export function innerBaseOf(element: Element): Element {
  const base = baseOf(element)
  return base === element ? base : innerBaseOf(base)
}

/** Above letters, those of KaTeX are signs of their own; these belong to the letter before them. */
export const ACCENTS = new Map([
  ['^', '\u0302'],
  ['ˆ', '\u0302'],
  ['~', '\u0303'],
  ['˜', '\u0303'],
  ['‾', '\u0305'],
  ['ˉ', '\u0305'],
  ['˙', '\u0307'],
  ['¨', '\u0308'],
  ['ˇ', '\u030C'],
  ['˘', '\u0306'],
  ['ˊ', '\u0301'],
  ['ˋ', '\u0300'],
  ['˚', '\u030A'],
  ['˝', '\u030B'],
  ['¸', '\u0327'],
  ['\u20D7', '\u20D7'],
  ['→', '\u20D7'],
  ['←', '\u20D6'],
])

/** Letters of their own, so that every program shows them. */
const SETS = new Map(Array.from('CHNPQRZ', (letter, index) => [letter, 'ℂℍℕℙℚℝℤ'[index]!]))

/** A letter or sign as people type it. */
export function signOf(element: Element): string {
  const text = element.textContent.replaceAll('∣', '|').replaceAll('∥', '‖').normalize('NFC')
  return (element.getAttribute('mathvariant') === 'double-struck' && SETS.get(text)) || text
}

/** What is upright text and nothing else, with the accents that KaTeX puts above its letters. */
export function wordsOf(element: Element): string | undefined {
  const { localName: name } = element
  if (name === 'mtext') return element.textContent
  // LibreOffice would slant single letters, and take a bar for "or".
  if (name === 'mi' && element.getAttribute('mathvariant') === 'normal') return signOf(element)
  const [base, accent] = childrenOf(element)
  // Letters such as "ế" have two.
  if (name === 'mover' && /^m(?:text|over)$/.test(base?.localName ?? '')) {
    const letter = wordsOf(base!)?.replace('ı', 'i').replace('ȷ', 'j')
    const whole = letter && (letter + ACCENTS.get(textOf(accent!))).normalize('NFC')
    return whole?.length === 1 ? whole : undefined
  }
  if (name !== 'mrow' || !base) return undefined
  const words = childrenOf(element).map(wordsOf)
  return words.includes(undefined) ? undefined : words.join('')
}

/** Signs that are drawn as large as what follows them. */
export const LARGE = /^[∑∏∐∫∬∭∮∯∰⋃⋂⋁⋀⨁⨂⨀⨄⨆]$/
export const OPENING = /^[([{⟨⌊⌈]$/
const CLOSING = /^[)\]}⟩⌋⌉]$/
const BAR = /^[|‖]$/
/** What a model repeats without end is read no deeper. */
const DEEPEST_PAIR = 50

/** Which brackets and bars belong together; those that close may have indices. "[0, 1)" is a pair, too. */
export function pairBrackets(elements: readonly Element[]): Map<Element, Element> {
  const pairs = new Map<Element, Element>()
  const open: { element: Element; sign: string }[] = []
  for (const element of elements) {
    const base = baseOf(element)
    const sign = bracketOf(base)
    const isBar = BAR.test(sign)
    const last = open.at(-1)
    if (last && (isBar ? last.sign === sign : sign === '⟩' && BAR.test(last.sign))) {
      open.pop()
      if (open.length < DEEPEST_PAIR) pairs.set(last.element, element)
    } else if (CLOSING.test(sign)) {
      // The bar in "P(A|B)" closes nothing.
      while (BAR.test(open.at(-1)?.sign ?? '')) open.pop()
      const opening = open.pop()
      if (opening && open.length < DEEPEST_PAIR) pairs.set(opening.element, element)
    } else if ((isBar || OPENING.test(sign)) && element === base) open.push({ element, sign })
  }
  return pairs
}

/** The bars of "a divides b" and "x for which" are no brackets. */
const bracketOf = (element: Element): string =>
  element.localName === 'mi' || element.hasAttribute('stretchy') || element.hasAttribute('fence')
    ? signOf(element).trim()
    : ''

/** Elements in each other; whoever writes them calls itself for each. */
const DEEPEST = 600

export function isTooDeep(markup: string): boolean {
  let depth = 0
  for (const [tag] of markup.matchAll(/<[^>]*>/g)) {
    if (tag.startsWith('</')) depth -= 1
    else if (!tag.endsWith('/>')) depth += 1
    if (depth > DEEPEST) return true
  }
  return false
}
