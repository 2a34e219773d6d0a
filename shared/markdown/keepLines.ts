import type { List, Paragraph } from 'mdast'

import { createParser } from './createParser.ts'
import { forEachNode } from './forEachNode.ts'
import { findRanges, replaceRanges } from './ranges.ts'
import { markdownSyntax } from './readMarkdown.ts'
import { findOwnNumbers } from './remarkAnswer.ts'
import { toPlainMarkdown } from './toPlainMarkdown.ts'

type Edit = readonly [start: number, end: number, words: string]

/** Converts an answer for programs that follow the Markdown standard strictly. */
export const writeAnswer = (text: string): string => keepLines(toPlainMarkdown(text), { isAnswer: true })

/**
 * Keeps the line breaks of a text that is given to other programs. People and models want them, as in a signature, an
 * address or a poem, but by the Markdown standard they are spaces. `isFile`: the text may be any file, so only
 * paragraphs of short lines without markup keep theirs. `isAnswer`: also does everything else that `remarkAnswer` does.
 */
export function keepLines(text: string, { isAnswer = false, isFile = false } = {}): string {
  const edits: Edit[] = []
  forEachNode(createParser(markdownSyntax({ isAnswer }))(text), (node) => {
    const [start, end] = [node.position?.start.offset ?? 0, node.position?.end.offset]
    if (node.type === 'paragraph' && !(isFile && IS_WRAPPED.test(text.slice(start, end))))
      edits.push(...breakLines(node, text))
    if (isAnswer && node.type === 'list' && node.ordered) edits.push(...divideSteps(node, text))
    if (isAnswer && node.type === 'text')
      for (const [at] of findRanges(text.slice(start, end), WORD_IN_BRACKETS))
        edits.push([start + at, start + at, '\\'])
    // By the standard the text above it would become a heading.
    if (
      isAnswer &&
      node.type === 'thematicBreak' &&
      /\S.*\n$/.test(text.slice(Math.max(0, start - 99), start))
    )
      edits.push([start, start, '\n'])
  })
  const inOrder = edits.toSorted(([a], [b]) => a - b)
  return replaceRanges(
    text,
    inOrder.map(([start, end]) => [start, end]),
    (_, index) => inOrder[index]![2],
  )
}

/** A placeholder such as "Hi <First name>", which other programs would take for a tag. */
const WORD_IN_BRACKETS = /(?<!\\)<(?=\/?[a-z])/gi
/** Text that an editor may have wrapped, which happens at about 70 characters, or that contains markup. */
const IS_WRAPPED = /.{55}|[\]<`]/
/** A line end within text that neither "<br>", a displayed formula nor the title of an alert has ended already. */
const LINE_END = /(?<!\s)[ \t]*(?=\r?\n(?![ \t>]*\$\$))(?<!(?:<br ?\/?>|\$\$|\[![a-z]+\])[ \t]*)/gi
/** Number of characters around a text that the pattern looks at too. */
const AROUND = 9

function breakLines(paragraph: Paragraph, text: string): Edit[] {
  const edits: Edit[] = []
  forEachNode(paragraph, ({ type, position }) => {
    const [start, end] = [position?.start.offset ?? 0, position?.end.offset ?? 0]
    if (type !== 'text' || !text.slice(start, end).includes('\n')) return
    const from = Math.max(0, start - AROUND)
    for (const [at, lineEnd] of findRanges(text.slice(from, end + AROUND), LINE_END))
      if (from + lineEnd >= start && from + lineEnd < end) edits.push([from + at, from + lineEnd, '  '])
  })
  return edits
}

/**
 * Alternates between "1." and "1)" where the numbering jumps, because a new list, which has its own first number, needs
 * another delimiter.
 */
function divideSteps(list: List, text: string): Edit[] {
  let isOther = false
  return findOwnNumbers(list, text).flatMap((number, index): Edit[] => {
    if (number !== undefined) isOther = !isOther
    const start = list.children[index]!.position!.start.offset!
    const at = start + text.slice(start).search(/[.)]/)
    return isOther ? [[at, at + 1, text[at] === '.' ? ')' : '.']] : []
  })
}
