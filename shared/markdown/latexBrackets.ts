import { displayedRanges, formulaRanges } from './dollars.ts'
import { mendTex } from './mendTex.ts'
import { blankOut, codeRanges, findRanges, replaceRanges, type TextRange } from './ranges.ts'

const HAS_LATEX = /\\[[(]|\$\$|\\(?:begin|boxed|ce)\{/
/** A link. Its text may contain brackets one level deep. */
const LINK = /\[(?:[^[\]]|\[[^[\]]*\])*\]\([^)]*\)/g

/** A LaTeX environment without delimiters at the beginning of a line; elsewhere it is part of a formula. */
const ENVIRONMENT =
  /\\begin\{(?<=^[ \t>]*(?:(?:[-+*]|\d{1,9}[.)])[ \t]+)*\\begin\{)((?:equation|align|alignat|gather|CD|array|aligned|alignedat|gathered|[pbBvV]?matrix|cases)\*?)\}[^]{0,5000}?\\end\{\1\}/gm
/**
 * LaTeX commands that often have no delimiters, for results of exercises and for chemical formulas: "So it is
 * \boxed{42}".
 */
const COMMAND = /(?<!\\)\\(?:boxed|ce)\{(?:[^{}\n]|\{(?:[^{}\n]|\{[^{}\n]*\})*\})+\}/g
/** Longest indentation of a line in a list or a quote. */
const INDENT_LENGTH = 100
/** A formula whose delimiters have lines of their own. */
const IS_BLOCK = /^[ \t]*\n[^]*\n[ \t>]*$/

/**
 * Converts `\[…\]` and `\(…\)`, which many models write around formulas, into `$$…$$` and `$…$`, and adds missing
 * delimiters. Code and links stay as they are. `inlineMark` is for texts in which a single dollar is just a dollar.
 */
export function processLatexBrackets(text: string, inlineMark = '$'): string {
  if (!HAS_LATEX.test(text)) return text
  const withoutCode = blankOut(text, codeRanges(text))
  const searched = blankOut(withoutCode, findRanges(withoutCode, LINK))
  const brackets = findLatexMatches(searched, '\\[', '\\]')
  const dollars = displayedRanges(blankOut(searched, brackets))
  const marked = [...brackets, ...dollars].toSorted((a, b) => a[0] - b[0])
  const rest = blankOut(searched, marked)
  const inline = findLatexMatches(rest, '\\(', '\\)')
  const others = blankOut(rest, inline)
  const unmarked = blankOut(others, formulaRanges(others))
  const bare = findRanges(unmarked, ENVIRONMENT)
  const commands = findRanges(blankOut(unmarked, bare), COMMAND)
  const formulas = [...marked, ...inline, ...bare, ...commands].toSorted((a, b) => a[0] - b[0])
  return replaceRanges(text, formulas, (formula, index) => {
    if (/^\\(?:boxed|ce)/.test(formula)) return inlineMark + formula + inlineMark
    if (formula.startsWith('\\(')) {
      // Other programs take a dollar next to a space for a dollar, so the formula is trimmed. An escaped space belongs
      // to it.
      const tex = formula.slice(2, -2).trim().replace(/\\$/, '\\ ')
      return tex ? inlineMark + tex + inlineMark : formula
    }
    const body = formula.startsWith('\\begin') ? formula : formula.slice(2, -2)
    const [start, end] = formulas[index]!
    const before = text.slice(Math.max(0, start - INDENT_LENGTH), start)
    const after = text.slice(end, end + INDENT_LENGTH)
    const isBlock = IS_BLOCK.test(body) && /(?:^|\n)[ \t>]*$/.test(before) && /^[ \t]*(?:\r?\n|$)/.test(after)
    return `$$${isBlock ? body : joinLines(body)}$$`
  })
}

/**
 * Joins the lines of a formula. When dollars share their line with a formula of several lines, the parser only ends it
 * at dollars in a line of their own.
 */
export const joinLines = (tex: string): string =>
  tex.includes('\n')
    ? mendTex(tex)
        .replace(/(?<!\\)%.*$/gm, '')
        .replace(/\s*\n[\s>]*/g, ' ')
    : tex

/**
 * Whether escaped brackets are ordinary text instead of delimiters: "Dear \[Your name\]", "see \[1\]", "- \[ \] Tea",
 * "\(see above\)".
 */
function isText(formula: string): boolean {
  const tex = formula.slice(2, -2)
  if (/^\s+\S|[\\^_={}+*<>]/.test(tex)) return false
  const words = tex.match(/\p{L}{3,}|\p{Lo}{2,}/gu)?.length ?? 0
  if (formula.startsWith('\\(')) return words > 1
  return words > 0 || /^(?:[ x]?|\d[\d\s,;–-]*)$/i.test(tex)
}

/** Ranges of the outermost pairs of two delimiters that begin with a backslash; unclosed ones are skipped. */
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
  return matches.filter(([start, end]) => !isText(text.slice(start, end)))
}
