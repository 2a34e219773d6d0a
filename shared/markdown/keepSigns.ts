import { formulaRanges } from './dollars.ts'
import { blankOut, codeRanges, findRanges, replaceRanges } from './ranges.ts'

const AMOUNT = String.raw`(?=[ \t]?[^\w\s>]?\d)`
const COMPARISON = String.raw`[ \t]*[<≤≥=][ \t]?`
const SIGNS = [
  // "- > 30: obese", but no quote of several lines.
  String.raw`(?<=^[ \t>]*(?:[-+*]|\d{1,9}[.)])[ \t]+)>${AMOUNT}(?![^\n]*\n[ \t]+>)`,
  // "> 12 years: 2 tablets" below or above "< 12 years: 1 tablet".
  String.raw`(?<=^${COMPARISON}\d[^\n]*\n)>${AMOUNT}`,
  String.raw`^>${AMOUNT}(?=[^\n]*\n${COMPARISON}\d)`,
  // "- Costs: 40" above "= Profit: 60".
  String.raw`^[-+](?=[ \t][^\n]*(?:\n[-+][ \t][^\n]*){0,20}\n=[ \t])`,
]
const MEANT = new RegExp(SIGNS.join('|'), 'gm')

/** Signs of comparisons and sums, which by the letter begin a quote or a list, and would be missing. */
export function keepSigns(text: string): string {
  if (text.search(MEANT) < 0) return text
  const withoutCode = blankOut(text, codeRanges(text))
  const places = findRanges(blankOut(withoutCode, formulaRanges(withoutCode)), MEANT)
  return replaceRanges(text, places, (sign) => `\\${sign}`)
}
