import { formulaRanges, isFormulaStart } from '@shared/markdown/dollars'
import { joinLines } from '@shared/markdown/latexBrackets'
import { blankOut, codeRanges, replaceRanges, type TextRange } from '@shared/markdown/ranges'
import { CJK, GAP } from '@shared/markdown/remarkCjk'

/**
 * A last line of nothing but marks: a bullet, a rule, an underline that would turn the text above into a heading. Also
 * a link's target that is still being written.
 */
const ONLY_MARKS =
  /(?:^|\n)[ \t>]*(?:\[[^\]\n]+\]:.*|[-+*=#`~_$|:!<[][-+*=#`~_$|:!<[ ]*|[-+*][ \t]+\[[ xX]\]?|\d{1,2}[.)][ \t]*)$/
const PARTIAL_TAG = /<(?:\/?[a-z][\w-]*|\/|[a-z][\w-]*\s[^<>]*=["'][^<>]*)?$/i
/** What comes next says whether it ends a formula or stands before a sum. */
const LAST_DOLLAR = /(?<![\\$])\$$|(?<=[\sA-Z])\$\s$/
/**
 * The beginning of a formula within a line, which is held back until it can be typeset. What goes on for longer is a
 * dollar or a bracket.
 */
const BEGUN_FORMULA = /^(?:\$(?:[\d.,]+[\\{^_]|[^\s\d$])|\\\()[^$\n]{0,80}$/
/** A header that looks like a table's, and at most a part of the line below it. */
const TABLE_HEAD = /^([ \t>]*)(\|[^\n]+)(?:\n[ \t>]*([|:\- \t]*))?$/

/**
 * Ends what an unfinished text leaves open, so that its reader sees bold words and links while they are written and
 * never the marks of something half done. Only the last paragraph changes.
 */
export function completeMarkdown(text: string): string {
  const code = codeRanges(text).findLast(([at]) => FENCE.test(text.slice(at)))
  if (code?.[1] === text.length) {
    // The mark that will close the fence is not part of the code.
    return text.replace(/\n[ \t>]*(?:`{1,2}|~{1,2})$/, '')
  }
  // The end of a fence right above a text would open another one.
  const start = Math.max(startOfLastBlock(text), code ? code[1] + 1 : 0)
  return text.slice(0, start) + completeParagraph(text.slice(start))
}

const FENCE = /^[^`~\n]*(?:`{3}|~{3})/

/** After the last empty line, or at the last item of a list. */
function startOfLastBlock(text: string): number {
  for (let end = text.length; end >= 0;) {
    const start = text.lastIndexOf('\n', end - 1) + 1
    const line = text.slice(start, end)
    if (/^[ \t>]*$/.test(line) && end < text.length) return end + 1
    if (/^[ \t>]*(?:[-+*]|\d{1,9}[.)])[ \t]+\S/.test(line)) return start
    end = start - 1
  }
  return 0
}

function completeParagraph(paragraph: string): string {
  const [, indent, head, delimiter = ''] = TABLE_HEAD.exec(paragraph) ?? []
  if (head) {
    const header = closeMarks(head.replace(LAST_DOLLAR, ''))
    const cells = header.replace(/\\\||\|\s*$/g, '').split('|').length - 1
    if ((delimiter.match(/-[: \t]*\|/g)?.length ?? 0) >= cells) return paragraph
    return `${indent}${header}\n${indent}|${'-|'.repeat(Math.max(1, cells))}`
  }
  return closeMarks(paragraph.replace(LAST_DOLLAR, '').replace(ONLY_MARKS, '').replace(PARTIAL_TAG, ''))
}

/** Whoever opens more will not close them. */
const MOST_OPEN = 20

interface OpenMark {
  mark: string
  at: number
}

/** Closes code, emphasis and links in a paragraph that breaks off. */
function closeMarks(text: string): string {
  const open: OpenMark[] = []
  const cuts: TextRange[] = []
  let formula = ''
  const formulas = new Map(formulaRanges(blankOut(text, codeRanges(text))))
  const next = /\\[^]|`+|\$+|\*+|_+|~~|~$|!?\[|\]/g
  for (let found; (found = next.exec(text));) {
    const { 0: mark, index: at } = found
    const end = at + mark.length
    if (open.length > MOST_OPEN) open.shift()
    const endOfFormula = formulas.get(at)
    if (endOfFormula) {
      next.lastIndex = endOfFormula
      continue
    }
    // Those of complete formulas have become dollars.
    const isBare = mark === '\\b' && /(?:^|\n)[ \t>]*\\begin\{$/.test(text.slice(0, at + '\\begin{'.length))
    if (mark === '\\[' || isBare || (mark === '$$' && isFormulaStart(text.slice(end)))) {
      const tex = joinLines(text.slice(isBare ? at : end).replace(/\\$/, '')).trim()
      cuts.push([at, text.length])
      // Two dollars may yet turn out to be a price.
      if (mark !== '$$' || /[\\^_{}\d+]/.test(tex)) formula = tex && ` $$${closeEnvironments(tex)}$$`
      break
    }
    if (/^\$|^\\\(/.test(mark)) {
      if (!BEGUN_FORMULA.test(text.slice(at))) continue
      cuts.push([at, text.length])
      break
    }
    if (mark.startsWith('\\')) continue
    if (mark.startsWith('`')) {
      const close = new RegExp(`(?<!\`)${mark}(?!\`)`, 'g')
      close.lastIndex = end
      if (!close.test(text)) {
        open.push({ mark, at })
        break
      }
      next.lastIndex = close.lastIndex
    } else if (mark.endsWith('[')) open.push({ mark, at })
    else if (mark === ']') {
      const link = takeLast(open, ({ mark: other }) => other.endsWith('['))
      if (!link) continue
      const target = /^\((?:[^()\s]|\([^()]*\))*(?:\s+(?:"[^"]*"|'[^']*'))?\s*\)/.exec(text.slice(end))
      if (target) next.lastIndex = end + target[0].length
      else if (text[end] === '(' && !text.slice(end).includes(')')) {
        // An address that is still being written leads nowhere yet.
        cuts.push(link.mark === '[' ? [link.at, link.at + 1] : [link.at, text.length], [at, text.length])
        break
      }
    } else if (!noteEmphasis(open, text, mark, at)) cuts.push([at, end])
  }

  const closing: string[] = []
  for (const { mark, at } of open) {
    const isEmpty = text.slice(at + mark.length).trim() === ''
    if (mark === '![' || (mark === '[' && text.startsWith('[cite:', at))) cuts.push([at, text.length])
    else if (mark === '[' || isEmpty) cuts.push([at, at + mark.length])
    else closing.unshift(mark)
  }
  const inOrder = cuts.toSorted((a, b) => a[0] - b[0])
  return replaceRanges(text, inOrder, () => '').trimEnd() + closing.join('') + formula
}

/** So that the lines of a long equation appear one by one. */
function closeEnvironments(tex: string): string {
  const open: string[] = []
  for (const [, word, name = ''] of tex.matchAll(/\\(begin|end)\{(\w+\*?)\}/g)) {
    if (word === 'begin') open.unshift(name)
    else open.shift()
  }
  return tex + open.map((name) => `\\end{${name}}`).join('')
}

const isBlank = (character: string | undefined) => character === undefined || /\s/.test(character)
const isWord = (character: string | undefined) => character !== undefined && /[\p{L}\p{N}]/u.test(character)

/** Answers false for the first half of a closing mark whose second half has not come yet. */
function noteEmphasis(open: OpenMark[], text: string, run: string, at: number): boolean {
  const [before, after] = [text[at - 1], text[at + run.length]]
  // Chinese and Japanese words have no blanks between them.
  const isAmongCjk = run[0] !== '_' && CJK.test(`${before}${after}`)
  const last = open.findLast(({ mark }) => mark[0] === run[0])
  if (last && !isBlank(before)) {
    if (run.length < last.mark.length && after === undefined) return false
    takeLast(open, (mark) => mark === last)
  } else if ((after === undefined || !isBlank(after)) && (!isWord(before) || isAmongCjk)) {
    if (text.slice(Math.max(0, at - 1), at + run.length + 1).search(GAP) >= 0) return true
    open.push({ mark: run.slice(0, 3), at })
  }
  return true
}

function takeLast(open: OpenMark[], test: (mark: OpenMark) => boolean): OpenMark | undefined {
  const index = open.findLastIndex(test)
  return index < 0 ? undefined : open.splice(index)[0]
}
