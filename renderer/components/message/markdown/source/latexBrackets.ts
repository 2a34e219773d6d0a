import { blankOut, codeRanges, findRanges, replaceRanges, type TextRange } from './ranges'

const HAS_LATEX = /\\[[(]/
/** The text of a link may hold brackets one level deep. */
const LINK = /\[(?:[^[\]]|\[[^[\]]*\])*\]\([^)]*\)/g

/**
 * Turns `\[…\]` and `\(…\)`, as many models write formulas, into `$$…$$` and `$…$`. Code and links stay as they are.
 * `inlineMark` is for texts in which a single dollar is just a dollar.
 */
export function processLatexBrackets(text: string, inlineMark = '$'): string {
  if (!HAS_LATEX.test(text)) return text
  const withoutCode = blankOut(text, codeRanges(text))
  const searched = blankOut(withoutCode, findRanges(withoutCode, LINK))
  const display = findLatexMatches(searched, '\\[', '\\]')
  const inline = findLatexMatches(blankOut(searched, display), '\\(', '\\)')
  const formulas = [...display, ...inline].toSorted((a, b) => a[0] - b[0])
  return replaceRanges(text, formulas, (formula) => {
    const mark = formula.startsWith('\\[') ? '$$' : inlineMark
    return mark + formula.slice(2, -2) + mark
  })
}

/** The outermost pairs of two delimiters that begin with a backslash; one that is never closed is passed over. */
function findLatexMatches(text: string, open: string, close: string): TextRange[] {
  const opened: number[] = []
  const matches: TextRange[] = []
  for (let at = text.indexOf('\\'); at >= 0; at = text.indexOf('\\', at + 2)) {
    if (text.startsWith(open, at)) opened.push(at)
    if (!text.startsWith(close, at)) continue
    const start = opened.pop()
    if (start === undefined) continue
    while (matches.length > 0 && matches.at(-1)![0] > start) matches.pop()
    matches.push([start, at + close.length])
  }
  return matches
}
