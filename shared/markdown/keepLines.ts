import { formulaRanges } from './dollars.ts'
import { blankOut, codeRanges, findRanges, replaceRanges, type TextRange } from './ranges.ts'

const TABLE = /^[^\n]*\n[ \t>]*(?:\|[ \t]*)?:?-+:?[ \t]*\|[-:| \t]*(?:\n[^\n]*\|[^\n]*)*$/gm
/** Lines that end by themselves: none but a mark, the title of an alert, headings, and what says already that it ends. */
const ENDED = String.raw`[\s\\]|<br ?/?>|^[ \t>]*(?:[-=:|~$${'`'}]*|\[![a-z]+\]|#{1,6}[ \t][^\n]*)`
/** With which nothing goes on that stands above it. */
const BLOCK = String.raw`(?:[-+*]|\d{1,2}[.)]|#{1,6})[ \t]|\||<(?![\s\d]|\S+@)|\[\^[^\]\n]+\]:|\$\$(?!\$* [=–—-] )|~~~|${'`'}{3}|[-=:|][-=:| \t]*\r?$`
/** Blanks that end no line: one alone, or any with a tab, as after the empty last cells of a copied table. */
const BLANKS = String.raw`(?: *\t[ \t]*| ?)`
/** What stands before it is looked at last: at the ends of lines alone, or long lines would take minutes. */
const LINE_END = new RegExp(
  String.raw`(?<!\s)(?=${BLANKS}\r?\n[ \t>]*[^\s>])(?!${BLANKS}\r?\n[ \t>]*(?:${BLOCK}))(?<!${ENDED})${BLANKS}`,
  'gim',
)

/**
 * Models begin a new line where they want one, as in a signature, an address or a poem. By the letter of Markdown it would be
 * a blank, and the last lines of a mail would run into each other. `joinsProse`: but not where an editor has wrapped a README.
 * `isFile`: which may hold anything, so that only paragraphs of short lines without marks keep theirs.
 */
export function keepLines(text: string, { joinsProse = false, isFile = false } = {}): string {
  if (text.search(LINE_END) < 0) return text
  const blocks = codeRanges(text).filter(([start, end]) => text.slice(start, end).includes('\n'))
  const searched = blankOut(text, blocks)
  const withoutTables = blankOut(searched, findRanges(searched, TABLE))
  const prose = replaceRanges(withoutTables, formulaRanges(withoutTables), (formula) =>
    formula.replaceAll(formula.startsWith('$$') ? /[^]/g : '\n', ' '),
  )
  const ends = findRanges(isFile ? blankOut(prose, longParagraphs(prose)) : prose, LINE_END)
  return replaceRanges(text, joinsProse ? withoutWrapped(prose, ends) : ends, () => '  ')
}

/** Editors wrap lines at some seventy letters. */
const WRAPPED_LENGTH = 55

const longParagraphs = (text: string): TextRange[] =>
  findRanges(text, /(?:^[^\S\n]*\S.*\n?)+/gm).filter(([start, end]) => IS_LONG.test(text.slice(start, end)))
const IS_LONG = new RegExp(`.{${WRAPPED_LENGTH}}|[\\]<\`]`)

/** A long line that breaks off in the middle of a sentence was wrapped, and so were those right below it, wherever they end. */
function withoutWrapped(text: string, ends: readonly TextRange[]): readonly TextRange[] {
  let endOfProse: number | undefined
  return ends.filter(([at, end]) => {
    const start = text.lastIndexOf('\n', at - 1) + 1
    const isSentence = /[\p{L}\p{N},]\s*\n[ \t>]*\p{Ll}/u.test(text.slice(at - 1, end + 20))
    const isWrapped = at - start >= WRAPPED_LENGTH && (isSentence || endOfProse === start - 1)
    if (isWrapped) endOfProse = text.indexOf('\n', end)
    return !isWrapped
  })
}
