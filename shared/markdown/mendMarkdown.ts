import { nestFences } from './nestFences.ts'
import { blankOut, codeRanges, findRanges, replaceOutsideCode, replaceRanges } from './ranges.ts'

/**
 * What models write often says something else by the letter of Markdown than they mean. Whoever reads it, shows it or hands
 * it on reads it this way. While a text grows, what is open is taken to be closed later.
 */
export const mendMarkdown = (text: string, { isGrowing = false } = {}): string =>
  replaceOutsideCode(escapeBars(nestFences(text, isGrowing)), [HEADING, BOLD, COMPARISON], mendMark)

/** A heading without a blank before its words: "##标题". */
const HEADING = /^[ \t>]*#{2,6}(?=[\p{L}\d*])/gmu
/**
 * Bold words, also those with a blank too many at their end: "**Note: **This". Before a letter, stars behind a blank begin other
 * bold words: "**takes the **goat** back**".
 */
const BOLD = /(?<!\*)\*\*(?![\s*])[^*\n]*(?:[^*\s]\*\*|[:：][ \t]+\*\*|[^*\s][ \t]+\*\*(?=\s|$))(?!\*)/gm
/** "- > 30: obese" would be a quote, and mean the opposite. */
const COMPARISON = />(?==|[ \t]?[$€£¥~≈±+−-]?\d)(?<=^[ \t>]*(?:[-+*]|\d{1,9}[.)])[ \t]+>)/gm

function mendMark(found: string): string {
  if (found.endsWith('*')) return found.replace(/([ \t]+)\*\*$/, '**$1')
  return found === '>' ? '\\>' : `${found} `
}

/** The row of a table, and code and formulas in it. */
const ROW = /^[ \t>]*\|.*\|[ \t\r]*$/gm
const SPAN = /(?<!`)(`+)(?!`).*?[^`]\1(?!`)|\$+(?!\s)[^$\n]*[^\s$\\]\$+(?!\d)|(?<!\\)\\\(.*?\\\)/g
/** Two backslashes begin a new line. */
const BARS_OF_FORMULA = /\\\\|\\?\|/g

/** "$P(A|B)$" and "`a|b`" stay whole in a table, whose bars are borders. */
function escapeBars(text: string): string {
  if (text.search(ROW) < 0) return text
  const blocks = codeRanges(text).filter(([start, end]) => text.slice(start, end).includes('\n'))
  return replaceRanges(text, findRanges(blankOut(text, blocks), ROW), (row) =>
    row.replace(SPAN, (span) =>
      span.startsWith('`')
        ? span.replace(/(?<!\\)\|/g, '\\|')
        : // The double bar of "\|a\|" stays one, though tables take "\|" for a single one.
          span.replace(BARS_OF_FORMULA, (bar) =>
            bar === '|' ? '\\vert{}' : bar === '\\|' ? '\\Vert{}' : bar,
          ),
    ),
  )
}
