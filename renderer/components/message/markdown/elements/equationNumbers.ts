import { mendTex } from '@shared/markdown/mendTex'

/** Environments in which each row has a number of its own. */
const NUMBERED = /^(?:equation|align|alignat|gather)$/
const TOKENS =
  /\\begin\s*\{([^}]*)\}|\\end\s*\{[^}]*\}|\\(?:nonumber|notag|tag)(?![a-z])|\\cr(?![a-z])|\\[^]|[{}]|%.*/gi

/** How many numbers the program gives to a displayed formula. */
export function countEquations(tex: string): number {
  let count = 0
  let depth = 0
  /** The depth of the rows that have numbers. */
  let rows = Infinity
  let hasNumber = false
  for (const [token, name] of mendTex(tex).matchAll(TOKENS)) {
    if (name !== undefined || token === '{') {
      depth++
      if (name === undefined || rows <= depth || !NUMBERED.test(name)) continue
      rows = depth
      hasNumber = true
    } else if (token.startsWith('\\end') || token === '}') {
      if (depth === rows) {
        count += Number(hasNumber)
        rows = Infinity
      }
      depth--
    } else if (/^\\no|^\\tag/.test(token)) {
      hasNumber = false
    } else if (depth === rows && /^\\(?:\\|cr)$/.test(token)) {
      count += Number(hasNumber)
      hasNumber = true
    }
  }
  return count
}

/**
 * Puts the numbers into a typeset formula. Left to the styles of KaTeX, they would be counted over all that the window shows,
 * and begin anew wherever the browser lays out a part of a text by itself.
 */
export function numberEquations(markup: string, first: number): string {
  let number = first
  let spoken = first
  return markup
    .replaceAll('<span class="eqn-num">', (start) => `${start}(${number++})`)
    .replaceAll('<mtd class ="mml-eqn-num">', (start) => `${start}<mtext>(${spoken++})</mtext>`)
}
