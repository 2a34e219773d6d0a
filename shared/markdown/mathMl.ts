import { DOMParser } from 'linkedom'

import { typeset } from './typeset.ts'

/** What small models repeat without end would hold up the program. */
const LONGEST = 4000

/**
 * A formula in its parts, for whoever writes it in another way. Undefined for what is none. Its equations have their own marks
 * only, unless `nextNumber` gives others theirs.
 */
export function readMathMl(
  tex: string,
  displayMode: boolean,
  nextNumber?: () => number,
): Element | undefined {
  const markup = tex.length > LONGEST ? undefined : typeset(tex, { displayMode, output: 'mathml' })
  const [math] = /<math.*<\/math>/s.exec(markup ?? '') ?? []
  if (!math) return undefined
  const { documentElement } = new DOMParser().parseFromString(math, 'text/xml')
  const root = (documentElement as unknown as Element).querySelector('semantics')!.firstElementChild!
  // They only push other things to their places.
  for (const phantom of root.querySelectorAll('mphantom')) phantom.textContent = ''
  const lines = tex.split('\\\\')
  for (const cell of root.querySelectorAll('.mml-eqn-num')) {
    const line = childrenOf(cell.parentElement!.parentElement!).indexOf(cell.parentElement!)
    const [, tag] = /\\tag\*?\{([^}]*)\}/.exec(lines[line] ?? '') ?? []
    const mark = tag ?? nextNumber?.()
    cell.textContent = mark === undefined ? '' : `(${mark})`
  }
  return root
}

export const childrenOf = (element: Element): Element[] => [...element.children]

/** Above letters, those of KaTeX are signs of their own; these belong to the letter before them. */
export const ACCENTS = new Map([
  ['^', '\u0302'],
  ['~', '\u0303'],
  ['˜', '\u0303'],
  ['ˉ', '\u0305'],
  ['˙', '\u0307'],
  ['¨', '\u0308'],
  ['ˇ', '\u030C'],
  ['˘', '\u0306'],
  ['ˊ', '\u0301'],
  ['ˋ', '\u0300'],
  ['˚', '\u030A'],
  ['\u20D7', '\u20D7'],
  ['→', '\u20D7'],
  ['←', '\u20D6'],
])

export const textOf = (element: Element): string => element.textContent.trim()

/** Bars as people type them. */
export const signOf = (element: Element): string =>
  element.textContent.replaceAll('∣', '|').replaceAll('∥', '‖')

/** What is upright text and nothing else, with the accents that KaTeX puts above its letters. */
export function wordsOf(element: Element): string | undefined {
  const { localName: name } = element
  if (name === 'mtext') return element.textContent
  // LibreOffice would slant single letters, and take a bar for "or".
  if (name === 'mi' && element.getAttribute('mathvariant') === 'normal') return signOf(element)
  const [base, accent] = childrenOf(element)
  if (name === 'mover' && base?.localName === 'mtext') {
    const letter = base.textContent.replace('ı', 'i').replace('ȷ', 'j')
    const whole = (letter + ACCENTS.get(textOf(accent!))).normalize('NFC')
    return whole.length === 1 ? whole : undefined
  }
  if (name !== 'mrow' || !base) return undefined
  const words = childrenOf(element).map(wordsOf)
  return words.includes(undefined) ? undefined : words.join('')
}
