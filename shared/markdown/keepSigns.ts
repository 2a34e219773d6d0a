import { formulaRanges } from './dollars.ts'
import { blankOut, codeRanges, findRanges, replaceRanges, type TextRange } from './ranges.ts'

const AMOUNT = String.raw`(?=[ \t]?[$€£¥₽₫~≈±+−-]?\d)`
const ITEM = String.raw`(?:[-+*]|\d{1,9}[.)])[ \t]+`
/** "< 80" or "80–90" */
const COMPARISON = String.raw`[ \t]*(?:[<≤≥=]|\d[\d.,]*[ \t]?[–-])[ \t]?\d`
const OTHERS = String.raw`(?:>${AMOUNT}[^\n]*\n){0,9}`
/** What stands before a sign is looked at behind it, or a long row of signs would take minutes. */
const SIGNS = [
  // "- >= 90: A"
  String.raw`>(?==)(?<=^[ \t>]*(?:${ITEM})?>)`,
  // "- > 30: obese", but no quote of several lines.
  String.raw`>${AMOUNT}(?<=^[ \t>]*${ITEM}>)(?![^\n]*\n[ \t]+>)`,
  // "> 12 years: 2 tablets" below or above "< 12 years: 1 tablet". "2026-05-01 Anna wrote:" begins a quote, and so does what
  // goes on with words.
  String.raw`^>${AMOUNT}(?<=^${COMPARISON}[^\n]*[^:\s][ \t]*\n${OTHERS}>)(?![^\n]*\n${OTHERS}>(?!${AMOUNT}))`,
  String.raw`^>${AMOUNT}(?=[^\n]*\n${OTHERS}${COMPARISON})`,
  // "- Costs: 40" above "= Profit: 60".
  String.raw`^[-+](?=[ \t][^\n]*(?:\n[-+][ \t][^\n]*){0,20}\n=[ \t][^\n]*\d)`,
  // "- - - - cut here - - - -"
  String.raw`^-(?=(?: -){2,} +[^\s-])`,
  // "* = compulsory" and "* p < 0.05, ** p < 0.01" say what stars mean.
  String.raw`^\*(?=[ \t](?:=[ \t]|[^\n*]*(?:[,;][ \t]|\n)\*\*[ \t]))`,
  // "C:\Users\Anna\.ssh" and "\\server\files"
  String.raw`\\(?=[._-])(?<=\b[A-Za-z]:\\[^\s*?"<>|]{0,200})`,
  String.raw`(?<![\w\\])\\\\(?=[\w.-]+\\[^\s\\])`,
  // "1. ______" has a place to write on, and no rule that stands above the number.
  String.raw`(?<!_)_{3,}(?=[ \t]*$)(?<=^[ \t>]*${ITEM}_+)`,
]
const MEANT = new RegExp(SIGNS.join('|'), 'gm')

/** Names of Python, which would be bold: "__init__.py". */
const NAMES =
  /(?<![\w\\])__(?:init|main|name|file|dict|class|doc|str|repr|len|call|new|del|enter|exit|iter|next|getitem|setitem|eq|hash|slots|all|version|pycache|proto|dirname|filename)__(?!\w)(?<!:\/\/\S{0,200})/g

const LETTER = String.raw`[\p{Script=Latin}\p{Script=Cyrillic}]`
const GAP = String.raw`[^*\n\p{L}][^*\n]*`
const WORD_START = String.raw`(?<![\p{L}*])${LETTER}+`
const WORD_END = String.raw`${LETTER}+(?![\p{L}*])`
/** By the letter all between two of these would be italic. */
const MEANT_STARS = [
  // One within each of two words: "a*b and c*d", "d*mn this sh*t".
  String.raw`\*(?=${LETTER}+${GAP}${LETTER}\*${WORD_END})(?<=${WORD_START}\*)`,
  String.raw`\*(?=${WORD_END})(?<=${WORD_START}\*${LETTER}+${GAP}${LETTER}\*)`,
  // Beside a sign of a sum: "(a+b)*c = a*c + b*c", "V = a*b*h".
  String.raw`\*(?=[\p{L}\d(]\S{0,50}[ \t][=+])(?<=[\p{L}\d)]\*)`,
  String.raw`\*(?=[\p{L}\d(])(?<=[=+][ \t]?(?:[^\s*]\S{0,50})?[\p{L}\d)]\*)`,
].join('|')
/** Not in an address: a backslash would lead elsewhere. */
const STARS = new RegExp(String.raw`(?:${MEANT_STARS})(?<!:\/\/\S{0,200})`, 'gu')

/** Lines below each other that are no list, since they hold both of two kinds; and the signs that would make them one. */
const ROWS = [
  // "+ cheap" and "- noisy", or "+ 2 marks" and "- 1 mark"
  { lines: /(?:^[-+][ \t][^\n]*(?:\n|$))+/gm, kinds: [/^\+/m, /^-/m], signs: /^[-+]/gm },
  // "1a. 46", "1b. 23" and "2. meiosis"
  {
    lines: /(?:^\d{1,2}[a-z]?[.)][ \t][^\n]*(?:\n|$))+/gm,
    kinds: [/^\d+[a-z]/m, /^\d+[.)]/m],
    signs: /(?<=^\d{1,2})[.)]/gm,
  },
]
/** With something below one of their lines they are a list, and would become more words of that. */
const hasPoints = (text: string, start: number, end: number): boolean =>
  /^[ \t]+\S/.test(text.slice(text.lastIndexOf('\n', start - 2) + 1, start)) ||
  /^[ \t]+\S/.test(text.slice(end, end + 99))
const findRows = (text: string): TextRange[] =>
  ROWS.flatMap(({ lines, kinds, signs }) =>
    findRanges(text, lines).flatMap(([start, end]) => {
      const row = text.slice(start, end)
      return kinds.every((kind) => kind.test(row)) && !hasPoints(text, start, end)
        ? findRanges(row, signs).map(([at]): TextRange => [start + at, start + at + 1])
        : []
    }),
  )

/** Signs that mean something else by the letter, such as those of comparisons and sums, which would be missing. */
export function keepSigns(text: string): string {
  const patterns = [MEANT, NAMES, STARS].filter((pattern) => text.search(pattern) >= 0)
  const mayHaveRows = ROWS.some(({ kinds }) => kinds.every((kind) => kind.test(text)))
  if (patterns.length === 0 && !mayHaveRows) return text
  const withoutCode = blankOut(text, codeRanges(text))
  const searched = blankOut(withoutCode, formulaRanges(withoutCode))
  const places = patterns.flatMap((pattern) => findRanges(searched, pattern))
  if (mayHaveRows) places.push(...findRows(searched))
  return replaceRanges(
    text,
    places.toSorted((a, b) => a[0] - b[0]),
    (signs) => signs.replaceAll(/\W|_/g, '\\$&'),
  )
}
