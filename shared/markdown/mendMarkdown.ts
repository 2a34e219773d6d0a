import { MONTHS } from '../utils/splitSentences.ts'
import { keepNumbers } from './keepNumbers.ts'
import {
  blankOut,
  codeRanges,
  findRanges,
  replaceOutsideCode,
  replaceRanges,
  type TextRange,
} from './ranges.ts'

/**
 * What models write often says something else by the letter of Markdown than they mean. Whoever reads it, shows it or hands
 * it on reads it this way. While a text grows, what is open is taken to be closed later.
 */
export const mendMarkdown = (text: string, { isGrowing = false } = {}): string =>
  keepNumbers(
    keepLetters(mendLinks(mendSigns(mendBlanks(escapeCells(readFormulas(nestFences(text, isGrowing))))))),
  )

// ---- Markdown within Markdown -----------------------------------------------------------------------------

const FENCE = /^([ \t>]*(?:(?:[-+*]|\d{1,9}[.)])[ \t]+)*)(`{3,}|~{3,})[ \t]*([^`\n]*?)[ \t\r]*$/
const HAS_MARKDOWN_BLOCK = /^[ \t>]*(?:(?:[-+*]|\d{1,9}[.)])[ \t]+)*(?:`{3,}|~{3,})[ \t]*(?:markdown|md)\b/im

/**
 * A README in an answer holds blocks of code of its own, whose ends would end it. Its own fence becomes longer than theirs,
 * where one is left to close it.
 */
export function nestFences(text: string, isGrowing = false): string {
  if (!HAS_MARKDOWN_BLOCK.test(text)) return text
  const lines = text.split('\n')
  for (let at = 0; at < lines.length; at += 1) {
    const [, , fence, info = ''] = FENCE.exec(lines[at]!) ?? []
    if (!fence) continue
    const isMarkdown = /^(?:markdown|md)\b/i.test(info)
    const { end, longest } = findEnd(lines, at, fence, isMarkdown)
    if (isMarkdown && longest > 0 && (end < lines.length || isGrowing)) {
      const mark = fence[0]!.repeat(longest + 1)
      lines[at] = lines[at]!.replace(fence, mark)
      if (end < lines.length) lines[end] = lines[end]!.replace(/`{3,}|~{3,}/, mark)
      at = end
    } else at = longest > 0 ? findEnd(lines, at, fence, false).end : end
  }
  return lines.join('\n')
}

/** The line that closes a fence, and how long the fences between them are that count. */
function findEnd(lines: readonly string[], start: number, fence: string, mayHoldOthers: boolean) {
  let inner = ''
  let longest = 0
  let end = start + 1
  for (; end < lines.length; end += 1) {
    const [, , mark, info] = FENCE.exec(lines[end]!) ?? []
    if (!mark?.startsWith(inner || fence)) continue
    if (inner) {
      if (!info) inner = ''
    } else if (!info) break
    else if (mayHoldOthers) inner = mark
    if (mayHoldOthers) longest = Math.max(longest, mark.length)
  }
  return { end, longest }
}

/** Some models put formulas into blocks of code named "math". */
const FORMULA =
  /^((?:[ \t>]|[-+*][ \t]|\d{1,9}[.)][ \t])*)(`{3,}|~{3,})math[ \t]*\n([^]*)\n([ \t>]*)\2[`~]*[ \t]*$/

const readFormulas = (text: string): string =>
  /(?:```|~~~)math\s/.test(text)
    ? replaceRanges(text, codeRanges(text), (code) => code.replace(FORMULA, '$1$$$$\n$3\n$4$$$$'))
    : text

// ---- tables -----------------------------------------------------------------------------------------------

const DASHES = /^[ \t>]*(?:\|[ \t]*)?:?-+:?[ \t]*\|(?:[ \t]*:?-+:?[ \t]*\|)*(?:[ \t]*:?-+:?[ \t]*)?\r?$/
const HAS_TABLE = /^[ \t>]*(?:\|[ \t]*)?:?-+:?[ \t]*\|/m
/** Code and formulas, in which a bar is no border. */
const SPAN =
  /(?<!`)(`+)(?!`)[^\n]*?[^`]\1(?!`)|\$+(?!\s)[^$\n]*[^\s$\\]\$+(?!\d)|(?<!\\)\\(?:\([^\n]*?\\\)|\[[^\n]*?\\\])/g
const BAR = /(?<!\\)\|/g
/** Two backslashes begin a new line. */
const BARS_OF_FORMULA = /\\\\|\\?\|/g

/**
 * "$P(A|B)$" and "`a|b`" stay whole in a row that would have more cells than the table has columns. The double bar of
 * "$\|a\|$" stays one, though tables take "\|" for a single one.
 */
function escapeCells(text: string): string {
  if (!HAS_TABLE.test(text)) return text
  const blocks = codeRanges(text).filter(([start, end]) => text.slice(start, end).includes('\n'))
  return outside(text, blocks, (stretch) => {
    const lines = stretch.split('\n')
    for (let at = 1; at < lines.length; at += 1) {
      if (!DASHES.test(lines[at]!)) continue
      const row = escapeRow(lines[at - 1]!, countCells(lines[at]!))
      const columns = BORDER.test(row)
        ? Math.max(countCells(row), countCells(lines[at]!))
        : countCells(lines[at]!)
      const head = fillRow(row, columns, ' ')
      lines[at] = fillRow(lines[at]!, columns, '---')
      // Not indented, it would be a text of the item above it.
      const isLate = ITEM.test(lines[at - 2] ?? '') && indentOf(head) <= indentOf(lines[at - 2]!)
      lines[at - 1] = isLate ? setApart(head) : head
      for (at += 1; at < lines.length && lines[at]!.includes('|'); at += 1)
        lines[at] = joinSurplus(escapeRow(lines[at]!, columns), columns)
      // A text right below a table whose rows have borders at their ends is none of them.
      if (lines[at]?.trim() && BORDER.test(lines[at - 1]!)) lines[at] = setApart(lines[at]!)
    }
    return lines.join('\n')
  })
}

const BORDER = /^[ \t>]*\|/
const ITEM = /^[ \t>]*(?:[-+*]|\d{1,9}[.)])[ \t]/
const indentOf = (line: string): number => line.search(/[^ \t>]|$/)

/** An empty line before it, also within a quote. */
const setApart = (line: string): string => `${/^[ \t>]*/.exec(line)![0].trimEnd()}\n${line}`

/** A head with more or fewer cells than the dashes below it would make no table. */
function fillRow(row: string, columns: number, cell: string): string {
  const missing = columns - countCells(row)
  return BORDER.test(row) && missing > 0
    ? row.trimEnd().replace(/\|?$/, '|') + `${cell}|`.repeat(missing)
    : row
}

/** What stands in more cells than there are columns belongs to the last one, and would be left out. */
function joinSurplus(row: string, columns: number): string {
  if (!BORDER.test(row) || countCells(row) <= columns) return row
  // "a || b" of a programming language, or the sign alone.
  const withOr = row.replaceAll(/(?<=[^|\s] ?|\| )\|\|(?= ?[^|\s]| \|)/g, '\\|\\|')
  if (countCells(withOr) === columns) return withOr
  const bars = findRanges(row, BAR).slice(columns)
  const isEmpty = /^[\s|]*$/.test(row.slice(bars[0]?.[1]))
  const isClosed = row.trimEnd().endsWith('|')
  return isEmpty ? row : replaceRanges(row, isClosed ? bars.slice(0, -1) : bars, () => '\\|')
}

function outside(text: string, ranges: readonly TextRange[], change: (text: string) => string): string {
  const edges = [0, ...ranges.flat(), text.length]
  const stretches = edges.flatMap((start, index): TextRange[] =>
    index % 2 === 0 ? [[start, edges[index + 1]!]] : [],
  )
  return replaceRanges(text, stretches, change)
}

const countCells = (row: string): number => {
  const inner = row
    .trim()
    .replace(/^[\s>]*\|/, '')
    .replace(/(?<!\\)\|$/, '')
  return (inner.match(BAR)?.length ?? 0) + 1
}

function escapeRow(row: string, columns: number): string {
  if (!/[`$]|\\[([]/.test(row)) return row
  const hasBorders = countCells(row) > columns
  if (!hasBorders && !row.includes('\\|')) return row
  const escaped = replaceRanges(row, findRanges(row, SPAN), (span) => {
    if (span.startsWith('`')) return hasBorders ? span.replace(BAR, '\\|') : span
    return span.replace(BARS_OF_FORMULA, (bar) => {
      if (bar === '\\|') return '\\Vert{}'
      return bar === '|' && hasBorders ? '\\vert{}' : bar
    })
  })
  return countCells(escaped) >= columns ? escaped : row
}

// ---- blanks -----------------------------------------------------------------------------------------------

/** A heading without a blank before its words: "##Title". */
const TIGHT_HEADING = /^[ \t>]*#{2,6}(?=[\p{L}\d*])/gmu
/** Bold words, also those with a blank too many at their end: "**Note: **This". */
const BOLD = /(?<!\*)\*\*(?![\s*])[^*\n]*[^*\s][ \t]*\*\*(?!\*)/g
/** Before a letter, stars behind a blank begin other bold words: "**takes the **goat** back**". */
const LATE_END = /[:：][ \t]+\*\*$/

function mendBlanks(text: string): string {
  const hasLooseBold = /[ \t]\*\*/.test(text)
  if (!hasLooseBold && text.search(TIGHT_HEADING) < 0) return text
  const searched = blankOut(text, codeRanges(text))
  const places = [TIGHT_HEADING, BOLD].flatMap((pattern) => findRanges(searched, pattern))
  const inOrder = places.toSorted((a, b) => a[0] - b[0])
  return replaceRanges(text, inOrder, (found, index) => {
    if (!found.endsWith('*')) return `${found} `
    const [blank] = /[ \t]*(?=\*\*$)/.exec(found)!
    const isMeant = LATE_END.test(found) || !/\S/.test(text.charAt(inOrder[index]![1]))
    return blank && isMeant ? `${found.slice(0, -2).trimEnd()}**${blank}` : found
  })
}

// ---- signs ------------------------------------------------------------------------------------------------

/** Where texts are corrected: "the man**,** who" and "he said~~,~~ that". By the letter no formats begin there. */
const CORRECTED_SIGN = /\p{L}(\*\*|~~)[^\p{L}\p{N}\p{S}\s*\\[\]]{1,3}\1/u
const FORMATTED = /(?<!\*)\*\*(?![*\s])(?:[^*\n]|(?<!\*)\*(?!\*))+\*\*(?!\*)|~~(?![~\s])[^~\n]+~~/g

function mendSigns(text: string): string {
  if (text.search(CORRECTED_SIGN) < 0) return text
  // In pairs, since "**a**,**b**" has no such sign.
  const places = findRanges(blankOut(text, codeRanges(text)), FORMATTED)
  return replaceRanges(text, places, (found, index) => {
    if (text.slice(places[index]![0] - 1).search(CORRECTED_SIGN) !== 0) return found
    const tag = found.startsWith('~') ? 's' : 'strong'
    return `<${tag}>${found.slice(2, -2)}</${tag}>`
  })
}

// ---- links ------------------------------------------------------------------------------------------------

/** The address of a page or a file: "[Plan](Trip to Rome.pdf)". Other words in brackets are a remark. */
const BLANK_ADDRESS =
  /\]\((?=\S[^()<>"'\n]* )(?:(?:https?:\/\/|\.{0,2}\/)[^()<>"'\n]*[^()<>"'\s]|[^()<>"'\n]*\.\w{2,5})\)/g

/** By the letter an address with blanks in it needs brackets of its own, or no link is there. */
function mendLinks(text: string): string {
  if (text.search(BLANK_ADDRESS) < 0) return text
  const places = findRanges(blankOut(text, codeRanges(text)), BLANK_ADDRESS)
  return replaceRanges(text, places, (link) => `](<${link.slice(2, -1)}>)`)
}

// ---- letters ----------------------------------------------------------------------------------------------

/** "12. Januar 2027" at the beginning of a paragraph, as in German and Danish. Where it is a step, details or the next one follow. */
const DATE = new RegExp(
  String.raw`(?<=(?<![^])|\n[ \t]*\n)\d{1,2}(?=\. (?:${MONTHS}) \d{4}[ \t]*\n(?![ \t]+\S|\d+[.)][ \t]))`,
  'giu',
)
/** "1. Vorsitzender" right below a name, with which letters of German clubs end. */
const OFFICE =
  /(?<=^(?:\*\*)?\p{L}[^\n:]*\n)[1-3](?=\. (?:Vorsitz|Vorst[aä]nd|Bürgermeister|Kassier|Schriftführer|Sprecher)[^\n:]*(?:\n(?!\d)|(?![^])))/gmu

/** By the letter a list would begin where letters have a date or an office. */
const keepLetters = (text: string): string =>
  replaceOutsideCode(text, [DATE, OFFICE], (number) => `${number}\\`)
