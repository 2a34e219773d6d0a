import type { TokenLine } from './highlight/types'

const ITALIC = 1
const BOLD = 2
const UNDERLINE = 4

const names = new Map<string, string>()
let sheet: CSSStyleSheet | undefined

/**
 * A class for the look of a run. A theme has few looks and a file thousands of runs: with a style of its own for each,
 * the browser takes several times as long to draw them.
 */
export function tokenClass({ color = 'inherit', fontStyle = 0 }: TokenLine[number]): string {
  const key = `${color} ${fontStyle}`
  const known = names.get(key)
  if (known) return known
  const name = `token-${names.size}`
  names.set(key, name)
  if (!sheet) document.adoptedStyleSheets.push((sheet = new CSSStyleSheet()))
  const marks = Math.max(0, fontStyle)
  const rule = (sheet.cssRules[sheet.insertRule(`.${name} {}`)] as CSSStyleRule).style
  rule.color = color
  if (marks & ITALIC) rule.fontStyle = 'italic'
  if (marks & BOLD) rule.fontWeight = '600'
  if (marks & UNDERLINE) rule.textDecoration = 'underline'
  return name
}
