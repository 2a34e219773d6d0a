import { blankOut, findRanges, type TextRange } from './ranges.ts'
import { CJK_LETTER, CJK_PUNCTUATION } from './remarkCjk.ts'

/**
 * Whether the text between two dollars is a formula or the dollars belong to prices, judged by the text and by the two
 * characters before and after. `after` is empty where nothing has been written yet.
 */
export function isFormula(before: string, tex: string, after: string): boolean {
  // A backslash escapes the next character, even a space at the end.
  const text = tex.replace(/\\[^]/g, '\\x')
  const isPadded = /^\s|\s$/.test(text)
  if (EQUATION_TO_END.test(text)) return /^(?:[\s_]|$)/.test(after)
  if (/^\s/.test(text) !== /\s$/.test(text) && !TEX.test(text)) return false // $5 and $10
  if (/^[\d$]/.test(after) && !/^\\[a-z]+$/i.test(tex)) return false // $5-$10, but 3$\times$4
  if (/^(?:\\[a-z]|\{)/i.test(after)) return false // $5 for 3$\times$4, ${a}-${b}
  return !(isPadded ? PADDED : TIGHT).some(
    ([start, middle, end]) => start.test(before) && middle.test(text) && end.test(after),
  )
}

// ---- text between dollars that is no formula --------------------------------------------------------------

type Exception = readonly [before: RegExp, between: RegExp, after: RegExp]

const ANY = /^/
/** An equation to complete, as in a worksheet: "$E_c = $ ____ J". */
const EQUATION_TO_END = /^\\?[a-z][^]*[=≈]\s$/i
/** TeX that neither a price nor a variable of a program contains: "$\frac12 $", "$x=2 $". */
const TEX = /^\s(?:\\x|[a-z]{1,2}(?:$|\s?[=_^]))|(?:\\x|\^|_\{|^[a-z]\s?=)[^]*\s$/i
const NO_SIGNS = String.raw`[^\\^_={}+*<>]*`
const SUM_IN_CJK = new RegExp(String.raw`^\d[\d.,]*(?:${CJK_LETTER.source}|${CJK_PUNCTUATION.source})`, 'u')
const WORDS = /^(?![^]*[\\^_={}+*<>])[^]*(?:\p{L}\p{Ll}{2}|\p{Lo})/u
/** A price, words and another currency. "5 N" is a force. */
const OTHER_CURRENCY = new RegExp(String.raw`^\d${NO_SIGNS}(?<!\d)[\s(][A-Z]{1,3}$`)

/** Exceptions for text with a space at both ends, which some models put into formulas too. */
const PADDED: readonly Exception[] = [
  [/[\p{Lu}\p{Ll}\p{N}]$|\d\s$/u, ANY, ANY], // 5 $ or 10 $, but not 半径$ r $
  [ANY, ANY, /^[\p{Lu}\p{Ll}\p{N}]/u], // in $ and $x$
  [ANY, /^\s\d/, /^\s?\d/], // $ 50 or $ 60
  [ANY, /^\s\d[\d.,]*\s(?:[^\d\\^_={}+*<>]*\s)?\d[\d.,]*\s$/, ANY], // $ 6, 7 $
  [ANY, WORDS, ANY], // the $ sign and the $ key
]

const TIGHT: readonly Exception[] = [
  [/[A-Z]$/, /^\d/, ANY], // R$65 or R$70
  [/U$/, /^S\b/, ANY], // U$S 5 or U$S 6
  [ANY, OTHER_CURRENCY, /^\s?\d|^$/], // $50 (about R$ 250)
  [ANY, SUM_IN_CJK, ANY], // $5到$10
  [ANY, /^[\d.,]+\s?[-–—/+=]$/, /^$/], // $5-$, and the next sum is still to come
  [ANY, /[/,;:.=(&|*+]$/, /^[a-z_]/i], // $HOME/$USER
  [/\w$/, /^[a-z]\w*[\s,;)]/i, /^[a-z_]/i], // df$a and df$b
  [/[a-z\d]$/i, /^[-–—/,;:.)!?]./, ANY], // 100$, 200$
  [ANY, /^[,;:.)!?]\s/, ANY], // 5 US-$, 6 US-$
]

/** Exceptions for text between two or more dollars. With TeX characters, even words are a formula. */
const DISPLAYED: readonly (readonly [before: RegExp, between: RegExp])[] = [
  [ANY, /^\s*(?:[),;:!?–—]|[.|]\s)|(?:[(–—]|\s\||\n[ \t>]*[-+*])\s*$/], // Luigi ($$) and Le Chef ($$)
  [ANY, /^(?![^]*[\\^_={}])(?=[^]*(?:\p{L}\p{Ll}{2}|\p{Lo}))\s*\S+\s+\S/u], // $$ is a process, kill $$ ends it
  [ANY, /^\s*=\s*\p{L}{3}[^\\]*$/u], // $$ = moderate
  [/[^\s>*+.)-]\s?$/, /\n[ \t>]*\n/], // In two paragraphs
]

/** Like `isFormula`, for two or more dollars, which also say how expensive a restaurant is. */
export const isDisplayedFormula = (before: string, tex: string): boolean =>
  !DISPLAYED.some(([start, middle]) => start.test(before) && middle.test(tex))

/** Whether the text after two dollars at the beginning of a line starts a formula that continues below. */
export const isFormulaStart = (line: string): boolean => !WORDS.test(line) && isDisplayedFormula('', line)

// ---- finding the formulas in a text -----------------------------------------------------------------------

/** Dollars that are not escaped by a backslash. */
const DOLLARS = /(?<!(?<!\\)(?:\\\\)*\\)\$+/g

/** Ranges of the formulas in a text without code, in order. */
export function formulaRanges(text: string): TextRange[] {
  const displayed = displayedRanges(text)
  const single = findFormulas(
    blankOut(text, displayed),
    1,
    (tex, before, after) => !/\n[ \t>]*\n/.test(tex) && isFormula(before, tex, after),
  )
  return [...displayed, ...single].toSorted((a, b) => a[0] - b[0])
}

/** Ranges of the formulas between two dollars. */
export const displayedRanges = (text: string): TextRange[] =>
  findFormulas(text, 2, (tex, before) => isDisplayedFormula(before, tex))

function findFormulas(
  text: string,
  length: number,
  isRead: (tex: string, before: string, after: string) => boolean,
): TextRange[] {
  const found: TextRange[] = []
  if (!text.includes('$'.repeat(length))) return found
  let start: number | undefined
  for (const [at, end] of findRanges(text, DOLLARS)) {
    // A price within a displayed formula doesn't end it.
    if (end - at < length) continue
    const isEnd =
      start !== undefined &&
      end - at === length &&
      isRead(
        text.slice(start + length, at),
        text.slice(Math.max(0, start - 2), start),
        text.slice(end, end + 2),
      )
    if (isEnd) found.push([start!, end])
    start = isEnd || end - at > length ? undefined : at
  }
  return found
}
