import { nestFences } from './nestFences.ts'
import { blankOut, codeRanges, findRanges, replaceOutsideCode, replaceRanges } from './ranges.ts'

/**
 * Corrects what models write where the Markdown standard reads something else than they mean. Answers are displayed,
 * copied and exported this way. `isGrowing`: the text is still being streamed, and what is open will be closed later.
 */
export const mendMarkdown = (text: string, { isGrowing = false } = {}): string =>
  replaceOutsideCode(escapeBars(nestFences(text, isGrowing)), [HEADING, BOLD, COMPARISON], mendMark)

/** A heading without a space after its marks: "##标题". */
const HEADING = /^[ \t>]*#{2,6}(?=[\p{L}\d*])/gmu
/**
 * Bold text, also with a space too many at its end: "**Note: **This". Before a letter, asterisks after a space begin
 * other bold text: "**takes the **goat** back**".
 */
const BOLD = /(?<!\*)\*\*(?![\s*])[^*\n]*(?:[^*\s]\*\*|[:：][ \t]+\*\*|[^*\s][ \t]+\*\*(?=\s|$))(?!\*)/gm
/** A comparison at the beginning of a list item: "- > 30: obese" would be a quote, and mean the opposite. */
const COMPARISON = />(?==|[ \t]?[$€£¥~≈±+−-]?\d)(?<=^[ \t>]*(?:[-+*]|\d{1,9}[.)])[ \t]+>)/gm

function mendMark(found: string): string {
  if (found.endsWith('*')) return found.replace(/([ \t]+)\*\*$/, '**$1')
  return found === '>' ? '\\>' : `${found} `
}

/** A table row; `SPAN` finds the code and formulas in it. */
const ROW = /^[ \t>]*\|.*\|[ \t\r]*$/gm
const SPAN = /(?<!`)(`+)(?!`).*?[^`]\1(?!`)|\$+(?!\s)[^$\n]*[^\s$\\]\$+(?!\d)|(?<!\\)\\\(.*?\\\)/g
/** Bars in a formula; two backslashes are a line break. */
const BARS_OF_FORMULA = /\\\\|\\?\|/g

/**
 * Escapes the bars of code and formulas in tables, such as "$P(A|B)$" and "`a|b`", where they would be cell borders.
 */
function escapeBars(text: string): string {
  if (text.search(ROW) < 0) return text
  const blocks = codeRanges(text).filter(([start, end]) => text.slice(start, end).includes('\n'))
  return replaceRanges(text, findRanges(blankOut(text, blocks), ROW), (row) =>
    row.replace(SPAN, (span) =>
      span.startsWith('`')
        ? span.replace(/(?<!\\)\|/g, '\\|')
        : // The double bar of "\|a\|" stays one, though tables read "\|" as a single one.
          span.replace(BARS_OF_FORMULA, (bar) =>
            bar === '|' ? '\\vert{}' : bar === '\\|' ? '\\Vert{}' : bar,
          ),
    ),
  )
}
