import { blankOut, findRanges, type TextRange } from './ranges.ts'
import { CJK_LETTER, CJK_PUNCTUATION } from './remarkCjk.ts'

/**
 * Dollars stand around formulas and beside sums of money. Whoever reads a text asks here which they are: by what is between
 * two of them, and by the two signs before and behind. `after` is empty where nothing has been written yet.
 */
export function isFormula(before: string, tex: string, after: string): boolean {
  // A backslash takes the meaning of what follows, also of a blank at the end.
  const text = tex.replace(/\\[^]/g, '\\x')
  const isPadded = /^\s/.test(text)
  if (isPadded !== /\s$/.test(text)) return false // $5 and $10
  if (/^[\d$]/.test(after) && !/^\\[a-z]+$/i.test(tex)) return false // $5-$10, but 3$\times$4
  if (/^\\[a-z]/i.test(after)) return false // $5 for 3$\times$4
  return !(isPadded ? PADDED : TIGHT).some(
    ([start, middle, end]) => start.test(before) && middle.test(text) && end.test(after),
  )
}

// ---- no formulas ------------------------------------------------------------------------------------------

type Exception = readonly [before: RegExp, between: RegExp, after: RegExp]

const ANY = /^/
const NO_SIGNS = String.raw`[^\\^_={}+*<>]*`
const SUM_IN_CJK = new RegExp(String.raw`^\d[\d.,]*(?:${CJK_LETTER.source}|${CJK_PUNCTUATION.source})`, 'u')
const WORDS = /^(?![^]*[\\^_={}+*<>])[^]*(?:\p{Ll}{3}|\p{Lo})/u
/** A sum, words, and the letters of a currency. "5 N" is a force. */
const OTHER_CURRENCY = new RegExp(String.raw`^\d${NO_SIGNS}(?<!\d)[\s(][A-Z]{1,3}$`)

/** With a blank at both ends, as some models write formulas, too. */
const PADDED: readonly Exception[] = [
  [/[\p{L}\p{N}]$|\d\s$/u, ANY, ANY], // 5 $ or 10 $
  [ANY, ANY, /^[\p{L}\p{N}]/u], // in $ and $x$
  [ANY, /^\s\d/, /^\s?\d/], // $ 50 or $ 60
  [ANY, /^\s\d[\d.,]*\s(?:\D*\s)?\d[\d.,]*\s$/, ANY], // $ 6, 7 $
  [ANY, WORDS, ANY], // the $ sign and the $ key
]

const TIGHT: readonly Exception[] = [
  [/[A-Z]$/, /^\d/, ANY], // R$65 or R$70
  [/U$/, /^S\b/, ANY], // U$S 5 or U$S 6
  [ANY, OTHER_CURRENCY, /^\s?\d|^$/], // $50 (about R$ 250)
  [ANY, SUM_IN_CJK, ANY], // $5到$10
  [ANY, /^[\d.,]+\s?[-–—/+=]$/, /^$/], // $5-$, and the next sum is still to come
  [ANY, /[/,;:.=(&|]$/, /^[a-z_{]/i], // $HOME/$USER
  [/[a-z\d]$/i, /^[-–—/,;:.)!?]./, ANY], // 100$, 200$
  [/\d$/, /\s\d[\d.,]*$/, ANY], // 5$US or 6$US
  [ANY, /^[,;:.)!?]\s/, ANY], // 5 US-$, 6 US-$
]

// ---- in a text --------------------------------------------------------------------------------------------

const DISPLAYED = /\$\$[^$]+\$\$/g
const SINGLE = /(?<!(?<!\\)(?:\\\\)*\\)\$+/g

/** Where a text without code holds formulas, in order. */
export function formulaRanges(text: string): TextRange[] {
  if (!text.includes('$')) return []
  const displayed = findRanges(text, DISPLAYED)
  const inline: TextRange[] = []
  let start = -1
  for (const [at, end] of findRanges(blankOut(text, displayed), SINGLE)) {
    const tex = text.slice(start + 1, at)
    const [before, after] = [text.slice(Math.max(0, start - 2), start), text.slice(end, end + 2)]
    const isEnd = start >= 0 && end - at === 1 && !/\n[ \t>]*\n/.test(tex) && isFormula(before, tex, after)
    if (isEnd) inline.push([start, end])
    start = isEnd || end - at > 1 ? -1 : at
  }
  return [...displayed, ...inline].toSorted((a, b) => a[0] - b[0])
}
