import { DOMParser } from 'linkedom'

import { childrenOf, isTooDeep } from './mathElements.ts'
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
  if (!math || isTooDeep(math)) return undefined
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
