import { DOMParser } from 'linkedom'

import { typeset } from '../../shared/markdown/typeset.ts'

/** What small models repeat without end would hold up the program. */
const LONGEST = 4000

/** A formula in its parts. Undefined for what is none. `nextNumber`: of equations without a mark of their own. */
export function readMathMl(tex: string, displayMode: boolean, nextNumber: () => number): Element | undefined {
  const markup = tex.length > LONGEST ? undefined : typeset(tex, { displayMode, output: 'mathml' })
  const [math] = /<math.*<\/math>/s.exec(markup ?? '') ?? []
  if (!math || isTooDeep(math)) return undefined
  const { documentElement } = new DOMParser().parseFromString(math, 'text/xml')
  const root = (documentElement as unknown as Element).querySelector('semantics')!.firstElementChild!
  // They only push other things to their places.
  for (const phantom of root.querySelectorAll('mphantom')) phantom.textContent = ''
  const lines = tex.split('\\\\')
  for (const cell of root.querySelectorAll('.mml-eqn-num')) {
    const line = childrenOf(cell.parentElement!.parentElement!).indexOf(cell.parentElement!)
    const [, tag] = /\\tag\*?\{([^}]*)\}/.exec(lines[line] ?? '') ?? []
    cell.textContent = `(${tag ?? nextNumber()})`
  }
  return root
}

/** Elements in each other; whoever writes them calls itself for each. */
const DEEPEST = 600

function isTooDeep(markup: string): boolean {
  let depth = 0
  for (const [tag] of markup.matchAll(/<[^>]*>/g)) {
    if (tag.startsWith('</')) depth -= 1
    else if (!tag.endsWith('/>')) depth += 1
    if (depth > DEEPEST) return true
  }
  return false
}

// ---- its parts --------------------------------------------------------------------------------------------

export const childrenOf = (element: Element): Element[] => [...element.children]

export const textOf = (element: Element): string => element.textContent.trim()

/** What carries indices or limits. */
export const baseOf = (element: Element): Element =>
  /^m(?:su[bp]|under|over)/.test(element.localName) ? element.firstElementChild! : element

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

/** What a model repeats without end is read no deeper. */
const DEEPEST_PAIR = 50

/** Which brackets belong together; those that close may have indices. "[0, 1)" is a pair, too. */
export function pairBrackets(elements: readonly Element[]): Map<Element, Element> {
  const pairs = new Map<Element, Element>()
  const open: Element[] = []
  for (const element of elements) {
    const base = baseOf(element)
    const sign = isBracket(base) ? signOf(base).trim() : ''
    if (/^[([{]$/.test(sign) && element === base) open.push(element)
    if (!/^[)\]}]$/.test(sign)) continue
    const opening = open.pop()
    if (opening && open.length < DEEPEST_PAIR) pairs.set(opening, element)
  }
  return pairs
}

const isBracket = (element: Element): boolean =>
  element.localName === 'mi' || element.hasAttribute('stretchy') || element.hasAttribute('fence')
